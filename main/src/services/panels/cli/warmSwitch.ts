/** Each holds some 170 MB, while a new one mostly stands by the time its message is written. */
const DEFAULT_MAX_IDLE = 2;

/** Read at every spawn, so that a change counts from the next turn on. */
export function isWarmSdkEnabled(): boolean {
  return process.env.HALVORAN_DISABLE_WARM_SDK !== '1';
}

/** How many processes of one lane may rest at once. */
export function maxIdleSessions(): number {
  const setting = process.env.HALVORAN_WARM_MAX_IDLE ?? '';
  return /^\s*0*[1-9]\d*\s*$/.test(setting) ? Number(setting) : DEFAULT_MAX_IDLE;
}
