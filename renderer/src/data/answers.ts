interface Envelope<Data> {
  success: boolean;
  data?: Data;
  error?: string;
}

/** What a request channel answered; a refusal becomes an error with its sentence. */
export function openEnvelope<Data>({ success, data, error }: Envelope<Data>): Data {
  if (!success) throw new Error(error ?? 'The application did not say why.');
  return data as Data;
}

/** One sentence for the person, from whatever was thrown. */
export function reasonOf(error: unknown): string {
  return error instanceof Error && error.message ? error.message : 'The application did not say why.';
}
