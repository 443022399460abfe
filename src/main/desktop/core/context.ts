/*
 * Builds the one object through which the desktop operations share their state and services. The
 * parts need each other in a circle: the host reports to the lookups, which run their commands
 * through the host and ask for the display of the work screen, which in turn needs the host.
 * Functions that look the other part up when called close that circle, so none of them may be
 * called while the context is still being made.
 */
import { join } from 'node:path';
import { cursorPoint } from '@lumivane/runtime';
import { createLease, openLeaseBanner } from '../lease/index.ts';
import type { CoreDeps, ScreenDriver, WorkScreen } from '../ports.ts';
import { winDriver } from '../windows-display/index.ts';
import { createMacScreen, createWorkScreen, macDriver } from '../work-screen/index.ts';
import { createHealth, macStaleApps } from './health.ts';
import { createHost } from './host.ts';
import { createKeys } from './keys.ts';
import { lendingPorts } from './lending.ts';
import { createLookups } from './lookups.ts';
import { createNotices } from './notices.ts';
import { createSessions } from './sessions.ts';

/**
 * On macOS a driver needs the helper program; without it, and on other systems than Windows, the
 * result is null.
 */
function driverFor(platform: string, { paths, log }: CoreDeps): ScreenDriver | null {
  if (platform === 'win32') return winDriver();
  const { helper } = paths();
  return platform === 'darwin' && helper ? macDriver(createMacScreen(helper, { log })) : null;
}

/** All that the operations share. Making it runs nothing. */
export function createContext(deps: CoreDeps) {
  const { paths, settings, log = () => {}, platform = process.platform, ownProcesses = async () => [] } = deps;
  const staleApps = deps.staleApps ?? (platform === 'darwin' ? macStaleApps : async () => []);
  const keys = createKeys();
  const notices = createNotices();
  // lookups is declared further down. Passing lookups.learn directly would read it before it is
  // initialised and throw.
  const host = createHost({ paths, platform, log, learn: (...answer) => lookups.learn(...answer) });
  const health = createHealth({ paths, settings, run: host.run, staleApps, changed: notices.changed });
  const lookups = createLookups({
    run: host.run,
    health,
    workDisplay: () => place.screen.display()?.id,
    ownProcesses,
  });
  const sessions = createSessions({ host, paths, settings, log });
  // A given null means no driver and is kept; the platform's own is chosen just when the field is
  // undefined.
  const driver = deps.driver === undefined ? driverFor(platform, deps) : deps.driver;
  /** The agents’ own screen, and whose conversation used it last. */
  const place: { screen: WorkScreen; screenKey?: string } = {
    screen: createWorkScreen({
      run: host.run,
      driver,
      file: join(paths().dir, 'moved.json'),
      settings: () => settings().screen,
      changed: notices.changed,
      topology: () => host.restartHost(),
      ...{ log, platform, ownProcesses },
    }),
  };
  // Falls back to the runtime's cursor position when there is no driver, it has no cursor method,
  // or its answer fails or is null.
  const ask = async () => (await driver?.cursor?.().catch(() => null)) ?? cursorPoint();
  const { cursor = ask, openBanner = openLeaseBanner } = deps;
  const lease = createLease({ cursor, openBanner, changed: notices.changed, ...lendingPorts(host, lookups) });
  return {
    cursor,
    lease,
    deps,
    driver,
    paths,
    settings,
    platform,
    log,
    keys,
    notices,
    host,
    health,
    lookups,
    sessions,
    place,
  };
}

export type Context = ReturnType<typeof createContext>;
