/**
 * How a named request channel answers: never by rejecting, and without `data` where there is nothing to tell. `Reason`
 * tells refusals apart where the page goes on from one. In the page each one rejects.
 */
export type RequestEnvelope<Data = undefined, Reason = undefined> =
  { success: true; data?: Data } | { success: false; error: string; reason?: Reason };
