/** What the person pastes into an agent that calls the relay by plain requests. It holds the agent's token. */
export function buildHttpInstructionBrief({
  httpBase,
  token,
  handle,
}: {
  httpBase: string;
  /**
   * Ends up in the returned text in clear, so whoever stores, copies or logs that text handles the
   * credential too.
   */
  token: string;
  /**
   * Used twice, as part of a branch name and inside an HTML comment, so it must be legal in both
   * places.
   */
  handle: string;
}): string {
  // Values go in as they are, without escaping. The empty entries become blank lines that set the
  // list of calls apart.
  return [
    'You can reach me through halvoran. Call these HTTPS endpoints with the header',
    `"Authorization: Bearer ${token}":`,
    '',
    `- Send me a message: POST ${httpBase}/inbox with JSON {"id": "<a unique id you choose>", "text": "<message>", "links": ["https://..."]}`,
    `- Read my messages and briefs: GET ${httpBase}/outbox?since_cursor=<the cursor from your previous call>`,
    `- Accept or decline a brief: POST ${httpBase}/outbox/<brief id>/ack with JSON {"accepted": true, "note": "<optional>"}`,
    `- Report a pull request: POST ${httpBase}/inbox with JSON {"kind": "delivery_report", "pr_url": "<url>", "summary": "<optional>"}`,
    '',
    `Name your branches hv/${handle}/<task or topic> and put <!-- halvoran:${handle} --> in pull request descriptions.`,
    'Check for my messages whenever you start working. Keep this token private: it only works for this connection.',
  ].join('\n');
}
