import { cpSync, existsSync, renameSync } from 'node:fs';
import { join } from 'node:path';

/** What the browser keeps of the application's pages: the fetched files, and scripts in their compiled form. */
const CACHES = ['Cache', 'Code Cache'];
const profileIn = (data: string) => join(data, 'browser', 'Default');

let warm: string | undefined;

/** Lets every fresh application begin with the caches in this folder, as soon as there are any. */
export function setWarmCache(folder: string): void {
  warm = folder;
}

const copy = (from: string, to: string) => {
  for (const name of CACHES) cpSync(join(from, name), join(to, name), { recursive: true });
};

export function giveWarmCache(data: string): void {
  if (warm && existsSync(warm) && !existsSync(profileIn(data))) copy(warm, profileIn(data));
}

/** Puts the caches of an application that has ended into the folder. */
export function keepWarmCache(data: string, folder: string): void {
  copy(profileIn(data), `${folder}.part`);
  renameSync(`${folder}.part`, folder);
}
