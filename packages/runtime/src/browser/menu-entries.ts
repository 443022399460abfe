import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** The programs by which the browser adds to the desktop's menu. */
const programs = ['xdg-desktop-menu', 'xdg-icon-resource'];

/** Keeps the browser from adding an entry for the application installed in it, which would start the browser alone. */
export function withoutMenuEntries(profile: string): Record<string, string> {
  if (process.platform !== 'linux') return {};
  const folder = join(profile, 'programs');
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  for (const name of programs) {
    const file = join(folder, name);
    if (!existsSync(file)) writeFileSync(file, '#!/bin/sh\n', { mode: 0o700 });
  }
  return { PATH: `${folder}:${process.env.PATH ?? ''}` };
}
