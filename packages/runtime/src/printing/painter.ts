import { join } from 'node:path';
import { getFolder } from '../application/index.ts';
import { browserProfile, type Instance, launch } from '../browser/index.ts';
import { serverPort } from '../server/index.ts';

const idleTime = 60_000;

let painter: Instance | undefined;
let jobs = 0;
let idle: NodeJS.Timeout | undefined;
let closing: Promise<void> | undefined;

/** Lends a second browser without windows or sign-ins; it starts with the first job and ends when none comes. */
export async function withPainter<T>(job: (painter: Instance) => Promise<T>): Promise<T> {
  clearTimeout(idle);
  jobs++;
  try {
    // Two browsers can't share one profile.
    await closing;
    return await job(runningPainter());
  } finally {
    jobs--;
    if (jobs === 0) idle = setTimeout(rest, idleTime).unref();
  }
}

function rest(): void {
  closing = painter?.close();
  painter = undefined;
}

function runningPainter(): Instance {
  if (painter) return painter;
  const profile = browserProfile(join(getFolder('userData'), 'painter'));
  const started = launch({ profile, port: serverPort(), offScreen: true, main: false });
  painter = started;
  started.ended.then(() => {
    if (painter === started) painter = undefined;
  });
  return started;
}
