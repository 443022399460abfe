// Builds the hub's core, its checkpoints and its transfers when they are first needed.
import type { KvEvent } from '@lumivane/core/channels';
import { isPackaged } from '@lumivane/runtime';
import { version } from '../../release/index.ts';
import { type Checkpoints, hubCheckpoints } from '../checkpoint/index.ts';
import { hubPath } from '../folder/index.ts';
import { privacyGate, privacyStore } from '../privacy/index.ts';
import { keepShellsFresh, registry, runPath, settings, shell } from '../shells/index.ts';
import type { Transfer } from '../transfer/index.ts';
import { createAckStore, createTrustStore } from '../trust/index.ts';
import { type CoreDeps, type Corvash, createCorvash } from '../turns/index.ts';
import { countChatsWith } from '../updates/index.ts';
import { askEverywhere, kvrHub, sendEvent, startedAt } from './delivery.ts';
import { check, delegatedReadOnly, disk, getPerm, isChosenFolder, log, ruled, setPerm } from './guard.ts';
import { ports } from './ports.ts';
import { hubTransfer } from './transfer.ts';

let built: { core: Corvash; checkpoints: Checkpoints; transfer: Transfer } | undefined;
/** Chats that were reset while they ran, until that request has wound down. */
const discarded = new Map<string, PromiseWithResolvers<void>>();

export const coreIfBuilt = (): Corvash | undefined => built?.core;
export const isRunning = (sid: string): boolean => !discarded.has(sid) && !!built?.core.running(sid);

export function ensure(): NonNullable<typeof built> {
  if (built) return built;
  let loginPath: string | undefined;

  const checkpoints = hubCheckpoints({
    others: (...asked) => core.othersAt(...asked),
    running: (sid) => core.running(sid),
    log: (line) => log('-', 'checkpoint', line),
  });
  const deps: CoreDeps = {
    ...{ check, ruled, getPerm, setPerm, delegatedReadOnly, disk, isChosenFolder, checkpoints, settings, version },
    ask: askEverywhere,
    seqBase: kvrHub.lastSeq,
    log: (sid, ...parts) => log(sid, 'corvash', ...parts),
    tmp: hubPath(),
    isPackaged: isPackaged(),
    env: process.env,
    adapters: registry,
    async shell(id, refresh) {
      const info = await shell(id, refresh);
      loginPath = await runPath();
      return info;
    },
    get loginPath() {
      return loginPath;
    },
    get mcp() {
      return ports.endpoint?.issuer;
    },
    trust: createTrustStore(
      hubPath('corvash-trust.json'),
      (id) => registry.get(id)?.meta.trust.files ?? [],
      (id) => settings.get(id).configDir,
    ),
    ack: createAckStore(hubPath('corvash-ack.json')),
    privacy: { policy: () => privacyStore().get(), gate: privacyGate },
  };
  const core: Corvash = createCorvash(deps);
  const transfer = hubTransfer({
    base: deps,
    shell: deps.shell,
    exclusive: core.exclusive,
    leftShell: core.leftShell,
    privacy: emit,
  });
  deps.handoff = transfer.handoff;
  keepShellsFresh();
  countChatsWith((id) => (id ? core.runningOf(id) : core.runningCount()));
  built = { core, checkpoints, transfer };
  return built;
}

/** The sink of the core's events. */
export function emit(sid: string, event: KvEvent): void {
  const leftover = discarded.get(sid);
  if (leftover) {
    if (event.type === 'done') leftover.resolve();
    return;
  }
  // Events also come between turns, and those must not start the next one's clock.
  if (!startedAt.has(sid) && isRunning(sid)) startedAt.set(sid, Date.now());
  kvrHub.emit(sid, event);
}

/** A running request ends here and now for its windows: what it still says would bring journal and status back. */
export function resetInCore(sid: string): void {
  const core = coreIfBuilt();
  if (core && isRunning(sid)) {
    const leftover = Promise.withResolvers<void>();
    discarded.set(sid, leftover);
    for (const window of kvrHub.targets(sid)) sendEvent(window, sid, { type: 'done' });
    void leftover.promise.then(() => {
      // Its last events have used up numbers.
      core.reset(sid);
      discarded.delete(sid);
    });
  }
  core?.reset(sid);
}

/** Settles when a request that was discarded has left the chat. */
export const woundDown = (sid: string): Promise<void> | undefined => discarded.get(sid)?.promise;
