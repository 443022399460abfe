import { lutimesSync, readdirSync } from 'node:fs';
import { join } from 'node:path';

/** Archives hold the times of files: they are set to that of the sources, so that the same sources make the same archive. */
export function setTimes(folder, time = Number(process.env.SOURCE_DATE_EPOCH)) {
  for (const name of ['', ...readdirSync(folder, { recursive: true })]) lutimesSync(join(folder, name), time, time);
}
