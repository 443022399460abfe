/*
 * Runs the library calls of bots through a queue in a library window and has the ledger record
 * what that window writes. callOne puts the run into `current`, and the hook given to recordWrites
 * takes it from there to know whose write it sees. This works because calls don't overlap. rewind
 * and former don't wait in that queue; they go straight to the ledger.
 */
import type { LibraryPort } from '@lumivane/ai/bots/ports';
import { libraryProvenance } from '@lumivane/ai/bots/taint';
import { mt } from '@lumivane/core/i18n';
import { createQueue } from '@lumivane/core/queue';
import type { AppWindow } from '@lumivane/runtime';
import { handle } from '../../channels/index.ts';
import { recordWrites, requireFolder, tellChangesNow } from '../../library/index.ts';
import { readImports } from './imports.ts';
import { createUndoLedger, isRunId, type Run } from './ledger.ts';
import { isJournal } from './records.ts';
import { createLibraryWindow } from './window.ts';

export interface Deps {
  open(): AppWindow;
  vaultRoot(): string;
  /** Where the records of a library's undo lie. */
  undoFolder(root: string): string;
  /** Library paths that hold what runs wrote after they had read outside content. */
  dirty(root: string): Promise<string[]>;
  /** Tells every window to read these paths again. */
  broadcast(paths: string[]): void;
}

/** Lets bots work in the open library, one call at a time, as a window of their own that nobody sees. */
export function registerUiHost(deps: Deps) {
  const library = createLibraryWindow(deps.open);
  const ledger = createUndoLedger(deps.undoFolder);
  // It stays set after a call has ended, so a write that comes late still counts for the latest
  // run.
  let current: (Run & { touched: Set<string> }) | undefined;
  const inTurn = createQueue();

  handle('bot:app-tool:ready', library.ready);
  handle('bot:app-tool:done', library.done);
  // Null means that nothing is recorded, as for writes from other windows. Otherwise the state
  // before the write is kept first, and the returned function notes the state after it.
  recordWrites(async (sender, paths, kind) => {
    const run = current;
    if (!run || !library.isOurs(sender)) return null;
    const after = await ledger.before(run, paths, kind === 'rename');
    return () => {
      for (const path of paths) if (!isJournal(path)) run.touched.add(path);
      return after();
    };
  });

  // Works in two stages: the outer function takes the root when the call is made, the inner one
  // runs when its turn comes. The library may be switched in between.
  const callOne =
    (root: string, ...[tool, given, { runId, signal, ...conversation }]: Parameters<LibraryPort['call']>) =>
    async (): ReturnType<LibraryPort['call']> => {
      // The ledger makes file names of the run's id, so its form is checked before anything else.
      if (!isRunId(runId)) throw new Error('bad runId');
      if (signal?.aborted) throw new Error(mt('已停止', 'Stopped'));
      const { paths, path: _, ...rest } = given;
      // For an import, the files read here take the place of the paths. A path that is refused
      // ends the call before the window is opened.
      const args = tool === 'app_import_source' ? { ...rest, files: await readImports(paths) } : given;
      requireFolder(root);
      await library.open();
      // Compared after the window has opened, since waiting for the turn and for the window leaves
      // time for a switch.
      if (deps.vaultRoot() !== root)
        throw new Error(mt('书库换了，这一步没有执行', 'The library was switched; this step was not run'));
      const touched = new Set<string>();
      current = { runId, root, touched };
      tellChangesNow();
      const reply = await library.run(tool, args, { ...conversation, signal });
      if (!reply.ok) throw new Error(reply.error || mt('操作失败', 'Operation failed'));
      // The reply waits until the records begun so far are saved, so a rewind right after it finds
      // them.
      await ledger.settled();
      const { items, text = 'ok', image } = reply;
      const dirty = new Set(await deps.dirty(root).catch(() => []));
      // A reply that names no items can't be traced to library paths and therefore counts as
      // external.
      const provenance = items ? libraryProvenance(items, dirty) : 'external';
      return { text, touched: [...touched], provenance, ...(image && { image }) };
    };

  const uiHost: LibraryPort = {
    call: (...call) => inTurn(callOne(deps.vaultRoot(), ...call)),
    rewind: (runId) => ledger.rewind({ runId, root: deps.vaultRoot() }, deps.broadcast),
    former: (runId, path) => ledger.former({ runId, root: deps.vaultRoot() }, path),
  };
  return { uiHost, closeUiHost: library.close, clearUndo: ledger.clear };
}
