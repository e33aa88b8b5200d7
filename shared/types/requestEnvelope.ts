/** How a named request channel answers: never by rejecting, and without `data` where there is nothing to tell. */
export type RequestEnvelope<Data = undefined> =
  { success: true; data?: Data } | { success: false; error: string };
