/**
 * What stands behind `ConfigManager`, which everybody else asks.
 *
 * Start with settingsFile.ts: how the file is found, read and written.
 *   settingFloors.ts          makes usable answers of what people have written into it
 *   runTypeDefaultChange.ts   the choices for each kind of run
 *   cloudOriginSetting.ts     which cloud counts
 */
export { readCloudOrigin } from './cloudOriginSetting';
export { changeRunTypeDefault } from './runTypeDefaultChange';
export * from './settingFloors';
export * from './settingsFile';
