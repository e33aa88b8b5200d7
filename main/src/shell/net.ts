export interface FetchOptions extends RequestInit {
  /** The answer is refused once it grows beyond this many bytes. */
  maxBytes?: number;
}

/** Requests that honour the system's proxy and certificates. Transport errors name a "net::ERR_" code. */
export interface Net {
  fetch(url: string, options?: FetchOptions): Promise<Response>;
  /** The same without anything that earlier requests left behind: connections, cookies, caches. */
  fetchOnFreshSession(url: string, options?: FetchOptions): Promise<Response>;
}
