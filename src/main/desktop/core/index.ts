/*
 * Joins the parts of the desktop tool into one object through which conversations and bots read
 * and operate other programs. One shared context goes to nearly every part, and the later parts
 * are built from earlier ones: reading needs views and pictures, acting needs reading, and the
 * pointer needs hits and targets. What a conversation has gathered is kept under its key, where
 * readings are looked up by snapshot id. Operations that act for a conversation mostly pass
 * through `notices.told`, while `end` takes the conversation's state apart again.
 */
import { type DesktopPointerOpts, parseRef } from '@lumivane/ai/desktop';
import type { ShownWindow } from '@lumivane/ai/guard';
import type { CoreDeps } from '../ports.ts';
import { createAct } from './act.ts';
import { createContext } from './context.ts';
import { createHits } from './hits.ts';
import { snapIdOf } from './lookups.ts';
import { createObserve } from './observe.ts';
import { createPermission } from './permission.ts';
import { createPictures } from './pictures.ts';
import { createPointer } from './pointer.ts';
import { createScreen } from './screen.ts';
import { describeRefs } from './snapshots.ts';
import { createStatus } from './status.ts';
import { createTargets } from './targets.ts';
import { createViews } from './views.ts';

export { LIVE_OWNER } from './pictures.ts';
export { screenCommand } from './system.ts';

/** Reads and operates other programs for conversations and bots. Making it starts nothing. */
export function createDesktopCore(deps: CoreDeps) {
  const context = createContext(deps);
  const { keys, notices, host, sessions, paths, settings, platform, place, lease } = context;
  const views = createViews(context.lookups, context.platform);
  const pictures = createPictures(context);
  const reading = createObserve(context, views, pictures.shootWindow);
  const acting = createAct(context, views, reading);
  const status = createStatus(context);
  const screen = createScreen(context, status);
  const hits = createHits(context);
  const targets = createTargets(context, hits);
  const mouse = createPointer(context, hits, targets);
  // Looks the conversation up without creating it, so a question about an unknown or ended one
  // leaves nothing behind and gives `undefined`.
  const snapOf = (key: string, id: string) => keys.find(key)?.snaps.get(snapIdOf(id));

  return {
    status: status.status,
    apps: notices.told('apps', status.apps),
    launch: notices.told('launch', status.launch),
    observe: notices.told('observe', reading.observe),
    describe: (key: string, id: string, refs: string[]) => describeRefs(snapOf(key, id), refs),
    act: notices.told('act', acting.act),
    sameStill: acting.sameStill,
    screenshot: notices.told('screenshot', pictures.screenshot),
    preview: pictures.preview,
    screen: notices.told('screen', screen.screen),
    pointer: notices.told('pointer', mouse.pointer),
    pointerTargets: targets.pointerTargets,
    pointerApp: targets.pointerApp,
    /** Like `sameStill`, for the elements that the real mouse is to press. */
    async samePlace(key: string, options: DesktopPointerOpts, signal?: AbortSignal): Promise<void> {
      const { action, snapshot_id, ref, to_ref } = options;
      // A drag has two elements to check, its start and its end; for other actions `to_ref` is
      // ignored. A ref that can't be parsed drops out.
      const refs = [ref, action === 'drag' ? to_ref : undefined].flatMap((one) => parseRef(one) ?? []);
      const steps = refs.map((one) => ({ action: 'click' as const, ref: one.ref }));
      // Without `snapshot_id` the snapshot named in the first ref counts. With no refs, as for a
      // press by coordinates, there is nothing to compare.
      if (steps.length > 0) await acting.sameStill(key, snapshot_id || (refs[0]!.snapshot ?? ''), steps, signal);
    },
    /** The real mouse, which one conversation at a time may borrow. */
    lease,
    screenUi: screen.screenUi,
    moveBackUi: screen.moveBackUi,
    installDriver: screen.installDriver,
    async startup(): Promise<void> {
      await mouse.endBrokenDrag();
      await screen.startup();
    },
    bringHome: screen.bringHome,
    busy: screen.busy,
    quit: screen.quit,

    /** The conversations that have used it. */
    keys: (): string[] => keys.all().map(({ key }) => key),

    // Taking the state out first means that a later call under this key starts with a new one.
    // Work that still holds the old state learns of the end through `dead` and the abort signal.
    // Lease and windows are given back even if no state was found.
    async end(key: string): Promise<void> {
      const state = keys.remove(key);
      if (state) {
        state.dead = true;
        state.ac.abort();
      }
      lease.returnLease(key);
      lease.clearLeaseStop(key);
      // A failure here must not keep the session below from being ended.
      await place.screen.moveBack(key, 'all').catch(() => {});
      if (state) await sessions.endSession(state);
    },

    ready: (): boolean => settings().enabled && paths().bin !== null && (platform === 'darwin' || platform === 'win32'),
    settings,
    setSettings: status.setSettings,
    quickStatus: status.quickStatus,
    health: status.health,
    permission: createPermission(context, status),
    setScreenLive: status.setScreenLive,
    checkScreenLive: status.checkScreenLive,
    setLiveWanted: status.setLiveWanted,
    screenLikely: status.screenLikely,
    appOfWindow: status.appOfWindow,
    checkApp: status.checkApp,
    shown: (key: string, id: string): ShownWindow | null => snapOf(key, id) ?? null,
    snapshotApp: (key: string, id: string): string | null => snapOf(key, id)?.app ?? null,
    // Without an id the judgement gets no snapshot and rests on the conversation's views of the
    // program.
    riskCtx: (key: string, app: string, id?: string) =>
      views.ctxOf(keys.find(key), app, id === undefined ? undefined : snapOf(key, id)),
    async displaysChanged(since: number): Promise<void> {
      // The host goes first, as it may remember the former screens; the work screen is looked
      // after once commands can reach a new one. A replacement later than `since` is not repeated.
      await host.restartHost(since);
      await place.screen.displaysChanged();
    },
    onChanged: notices.onChanged,
    onActivity: notices.onActivity,
    liveHold: host.isHeld,
  };
}

export type Core = ReturnType<typeof createDesktopCore>;
