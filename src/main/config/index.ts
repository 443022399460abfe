import { join } from 'node:path';
import { getFolder } from '@lumivane/runtime';
import { saveFileNow, setAside } from '../save/index.ts';
import { type Config, readConfig, writeConfig } from './config.ts';

export { type Config, readConfig, writeConfig } from './config.ts';

const path = () => join(getFolder('userData'), 'config.json');

/** The settings as they are on disk now; an empty record when there are none. */
export const loadConfig = (): Config => readConfig(path());

/** Saves the whole record. Change a fresh `loadConfig()` and save it in the same step. */
export const saveConfig = (record: Config): void => writeConfig(path(), record, { saveFileNow, setAside });
