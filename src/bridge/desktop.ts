import { connectPage, pathFor } from '@lumivane/runtime/page';
import { withFirstOutline } from './first-outline.ts';
import { makeApi } from './make-api.ts';
import { forwardMusicPort } from './music-port.ts';

// Runs in every application page before the page's own scripts, in the page's own world.
const systems: [RegExp, string][] = [
  [/^mac/i, 'darwin'],
  [/^win/i, 'win32'],
];
const os = systems.find(([pattern]) => pattern.test(navigator.platform))?.[1] ?? 'linux';

/** Makes the object and its groups read-only, so that no script of the page can put itself in between. */
function freeze<T extends object>(value: T): T {
  for (const part of Object.values(value)) if (typeof part === 'object' && part !== null) freeze(part);
  return Object.freeze(value);
}

const channel = connectPage();
/** Other windows say by their address what they show. */
const showsLibrary = location.search === '' && location.hash === '';
const ipc = showsLibrary ? withFirstOutline(channel) : channel;
const kq = freeze(makeApi(ipc, os, { mica: false, pathFor: (file) => pathFor(file as File) }));
Object.defineProperty(globalThis, 'kq', { value: kq, enumerable: true });
forwardMusicPort(channel, window);
