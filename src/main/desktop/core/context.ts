import type { CoreDeps, WorkScreen } from '../ports.ts';
import { createHealth, macStaleApps } from './health.ts';
import { createHost } from './host.ts';
import { createKeys } from './keys.ts';
import { createLookups } from './lookups.ts';
import { createNotices } from './notices.ts';
import { createSessions } from './sessions.ts';

/** All that the operations share. Making it runs nothing. */
export function createContext(deps: CoreDeps) {
  const { paths, settings, log = () => {}, platform = process.platform } = deps;
  const staleApps = deps.staleApps ?? (platform === 'darwin' ? macStaleApps : async () => []);
  const keys = createKeys();
  const notices = createNotices();
  /** The agents’ own screen, and whose conversation used it last. */
  const place: { screen?: WorkScreen; key?: string } = {};
  const host = createHost({ paths, platform, log, learn: (...answer) => lookups.learn(...answer) });
  const health = createHealth({ paths, settings, run: host.run, staleApps, changed: notices.changed });
  const lookups = createLookups({
    run: host.run,
    health,
    workDisplay: () => place.screen?.display()?.id,
    ownProcesses: deps.ownProcesses ?? (async () => []),
  });
  const sessions = createSessions({ host, paths, settings, log });
  return { deps, paths, settings, platform, log, keys, notices, host, health, lookups, sessions, place };
}

export type Context = ReturnType<typeof createContext>;
