/*
 * Registers the handlers for what a window asks about its chats: operations, checkpoints,
 * transfers, following events, cards and media. Handlers load the hub when they are called, and a
 * few answer through `corvashIfLoaded` without starting it. Arguments come from outside, so many
 * are checked for type and length before use, and a bad one tends to get an empty or negative
 * answer instead of an exception.
 */
import { stat } from 'node:fs/promises';
import type { CatchUp } from '@lumivane/core/channels';
import { handle } from '../channels/index.ts';
import { kvrLedger } from '../hub-ledger/index.ts';
import { resolvedVaultRoot } from '../library/index.ts';
import { readRegular } from '../regular-files/index.ts';
import { corvashIfLoaded, loadCorvash, loadQuestions } from './loading.ts';

/**
 * Stands in for a real answer when the chat or the window is unusable: no events, and no demand to
 * start over.
 */
const NOTHING_MISSED: CatchUp = { events: [], last: 0, reset: false };

const questions = async () => (await loadQuestions()).asks;
const pushSettings = async () => (await import('./reminders/index.ts')).pushSettings;

/**
 * An empty string passes; a caller that needs more must test for it, as `corvash:subscribe` does.
 * The length counts UTF-16 units.
 */
export const isText = (value: unknown, most: number): value is string =>
  typeof value === 'string' && value.length <= most;

function registerOperations(): void {
  for (const name of ['fork', 'rollback'] as const)
    handle(`corvash:${name}`, async (_, request) => {
      const { guardOp, ops } = await loadCorvash();
      return guardOp(request, () => ops[name](request));
    });
  for (const name of ['compact', 'goal'] as const)
    handle(`corvash:${name}`, async ({ window }, request) => {
      // Unlike `fork` and `rollback`, these two first adopt the window for the chat. `request` may
      // be missing at this point, hence the `?.`; judging the request is left to `guardOp`.
      const { adopt, guardOp, ops } = await loadCorvash();
      adopt(window, request?.sid);
      return guardOp(request, () => ops[name](request));
    });

  const cpOps = async () => (await loadCorvash()).cpOps;
  handle('corvash:cpList', async (_, request) => (await cpOps()).list(request));
  handle('corvash:cpTurn', async (_, request) => (await cpOps()).turn(request));
  handle('corvash:cpPlan', async (_, request) => (await cpOps()).plan(request));
  handle('corvash:cpNotShown', async (_, request) => (await cpOps()).notShown(request));
  handle('corvash:cpCopy', async (_, request) => (await cpOps()).copy(request));
  handle('corvash:cpRestore', async (_, request) => (await cpOps()).restore(request));
  handle('corvash:cpUndo', async (_, request) => (await cpOps()).undo(request));
  handle('corvash:cpPrune', async (_, request) => (await cpOps()).prune(request));
  handle('corvash:worktree', async (_, request) => (await cpOps()).worktree(request));
  handle('corvash:worktreeFinish', async (_, request) => (await cpOps()).worktreeFinish(request));
  handle('corvash:sharedRoot', async (_, request) => (await cpOps()).shared(request));
}

function registerTransfers(): void {
  const transferOps = async () => (await loadCorvash()).transferOps;
  handle('corvash:canTransfer', async (_, request) => (await transferOps()).can(request));
  handle('corvash:transfer', async (_, request) => {
    const { guardOp, transferOps } = await loadCorvash();
    // The guard is given the shell that the chat moves to, not the one it comes from.
    const moved = await guardOp({ harness: { shell: request?.to } }, () => transferOps.transfer(request));
    if (moved.ok) {
      // The ledger notes the new shell under the chat that now holds the session. That is the same
      // chat if the source was a shell and the mode is neither of these two; otherwise it is the
      // one named in `as`.
      const staysHere = 'shell' in request.from && moved.mode !== 'portable' && moved.mode !== 'zazeduz';
      const sid = staysHere ? request.sid : (request.as ?? '');
      kvrLedger().note(resolvedVaultRoot(), sid.slice(sid.indexOf('::') + 2), request.root, request.to);
    }
    return moved;
  });
  handle('corvash:transferUndo', async (_, request) => (await transferOps()).undo(request));
  handle('corvash:transferLedger', async (_, request) => (await transferOps()).ledger(request));
}

function registerFollowing(): void {
  handle('corvash:subscribe', async ({ window }, sid, lastSeq) => {
    const { kvrHub } = await loadCorvash();
    // Checked after the load, not before, because the window may be closed while that is awaited.
    if (!window || window.isDestroyed() || !sid || !isText(sid, 200)) return NOTHING_MISSED;
    // An unusable number is passed on as undefined, so that the hub can tell it from 0.
    // `corvash:catchUp` below takes 0 instead.
    return kvrHub.subscribe(sid, window, typeof lastSeq === 'number' && lastSeq >= 0 ? lastSeq : undefined);
  });
  handle('corvash:unsubscribe', async ({ window }, sid) => {
    const { kvrHub } = await loadCorvash();
    if (window) kvrHub.unsubscribe(sid, window);
  });
  handle('corvash:catchUp', async (_, sid, lastSeq) => {
    const { kvrHub } = await loadCorvash();
    return isText(sid, 200) ? kvrHub.catchUp(sid, typeof lastSeq === 'number' ? lastSeq : 0) : NOTHING_MISSED;
  });
  handle('corvash:takeOver', async ({ window }, sid, lastSeq) => {
    const { adopt, kvrHub } = await loadCorvash();
    if (!window || window.role === 'phone' || !isText(sid, 200)) return null;
    adopt(window, sid);
    // Adopting need not succeed, so ownership is read back, and null tells the page that it did
    // not get the chat.
    if (kvrHub.owner(sid) !== window) return null;
    // Without a number from the page, the hub's own last one is used, which asks for nothing
    // older.
    return kvrHub.catchUp(sid, typeof lastSeq === 'number' ? lastSeq : kvrHub.lastSeq(sid));
  });
  // Asking for the status must not start the hub. Until it is loaded there are no chats to report,
  // and the boot value is taken from the events module.
  handle(
    'corvash:status',
    async () => corvashIfLoaded()?.status() ?? { boot: (await import('./events/index.ts')).runs.boot, chats: {} },
  );
  handle('corvash:pushGet', async (sender) => (await loadCorvash()).pushInfo(sender));
  handle('corvash:pushSet', async (_, wanted, address) => {
    const settings = await pushSettings();
    const ok = settings.set(wanted, address);
    // Read back after `set`, so the answer shows the settings in force even when the wanted ones
    // were refused.
    const { mode, server } = settings.get();
    return { ok, mode, ...(server && { server }) };
  });
  handle('corvash:mcpCalls', () => corvashIfLoaded()?.corvashMcpRecent() ?? []);
}

function registerCards(): void {
  handle('corvash:asks', async (_, sid) => (await questions()).pending(typeof sid === 'string' ? sid : undefined));
  handle('corvash:ask-answer', async (_, answer) => {
    // `Object` turns null or undefined into an empty object, so taking it apart can't throw. The
    // missing ids then fail `isText`, and the outcome is `bad`.
    const { sid, id, answers = null } = Object(answer);
    const outcome = isText(sid, 200) && isText(id, 100) ? (await questions()).answer(sid, id, answers) : 'bad';
    return outcome === 'ok' ? { ok: true as const } : { ok: false as const, reason: outcome };
  });
  // The denial that it was meant for has been told by now, and no other may take it.
  handle('corvash:deny-reason', () => false);
  // If the hub was never loaded, the answer is false, and it is not loaded for this.
  handle('corvash:stopBg', (_, sid) => isText(sid, 200) && !!corvashIfLoaded()?.corvashStopBg(sid));
}

/** Fails for a file that no page may read. */
async function mediaFile(path: unknown): Promise<string> {
  const [{ mediaAllowed }, { projectFileAllowedKnown }] = await Promise.all([
    import('./media/index.ts'),
    import('../project-files/index.ts'),
    // The host tells where the stash is.
    loadCorvash(),
  ]);
  // Later steps use the path that this check returns, not the one the page sent.
  const real = mediaAllowed(path, projectFileAllowedKnown);
  if (!real) throw new Error('not a chat’s picture');
  return real;
}

function registerMedia(): void {
  // A refused path and a failed read both give null, so the page can't tell them apart.
  handle('corvash:media', (_, path) =>
    mediaFile(path)
      .then((file) => readRegular(file))
      .catch(() => null),
  );
  handle('corvash:mediaInfo', (_, path) =>
    mediaFile(path)
      .then((file) => stat(file))
      .then(
        ({ size, mtimeMs }) => ({ size, mtime: mtimeMs }),
        () => null,
      ),
  );
}

/**
 * Nothing is loaded by these calls themselves; the loading waits inside the handlers until a
 * request comes.
 */
export function registerChatRequests(): void {
  registerOperations();
  registerTransfers();
  registerFollowing();
  registerCards();
  registerMedia();
}
