/*
 * Answers library calls that arrive through `uihost`, one at a time. Startup silences the storage,
 * loads the vault, fills the app store and only then listens. Each call waits for the call before
 * it and for pending file changes, reloads the files it concerns, runs the tool and sends back the
 * reply with the items read and the card versions learned.
 */
import type { LibraryReply } from '@lumivane/core/channels';
import { Vault } from '@lumivane/core/library';
import { type Args, knownBy, recallCards, runLibraryTool } from '../../agents/library-tools/index.ts';
import { letClosedSetsGo, useAppStore } from '../../frame/app/index.ts';
import type { Platform } from '../../kit/platform/index.ts';
import { filesToReload, namedMap, touchedItems } from './items.ts';

/**
 * Set before the first await in `runUiHostCall`, so that a second call can't add a second
 * listener.
 */
let started = false;

async function answer(vault: Vault, tool: string, args: Args, session: string): Promise<LibraryReply> {
  const named = typeof args.set === 'string' ? args.set : null;
  // Another window may have made it since.
  if (named && !vault.sets.has(named)) await vault.reloadPaths([named]);
  const set = named && vault.sets.has(named) ? named : null;
  if (set) await vault.reloadPaths(filesToReload(vault, tool, set, args));
  // Each call starts from a view of its own set and map, whatever the previous call left open.
  useAppStore.setState({
    set,
    screen: set ? 'set' : 'library',
    map: set && namedMap(args.map, set),
    source: null,
    node: null,
    card: null,
    editing: null,
    multi: [],
  });
  // A copy, so that what the tool adds to the session stays out of it. Below, versions count as
  // learned when they are another object than before.
  const before = new Map(knownBy(session));
  const reply = await runLibraryTool(tool, args, session);
  const learned = [...knownBy(session)].filter(([card, versions]) => before.get(card) !== versions);
  const known = Object.fromEntries(learned.map(([card, versions]) => [card, JSON.stringify(versions)]));
  return { ...reply, items: reply.ok ? touchedItems(vault, tool, set, args) : null, known };
}

/** Serves the bots' library calls in the hidden window, one after another. It shows nothing. */
export async function runUiHostCall(platform: Platform): Promise<void> {
  const { uihost } = platform;
  if (started || !uihost) return;
  started = true;
  // The user's own windows share the storage; theirs is the screen and view that it remembers.
  for (const name of ['setItem', 'removeItem', 'clear'] as const) Storage.prototype[name] = () => {};

  if (!(await platform.currentVault())) return;
  const vault = new Vault(platform.fs, true);
  const loaded = vault.load();
  // Changes reported during loading wait for it, and later ones queue behind. The catch keeps one
  // failed reload from blocking every later call.
  let upToDate = loaded;
  platform.onVaultChanged?.((paths) => {
    upToDate = upToDate.then(() => vault.reloadPaths(paths)).catch(console.error);
  });
  await loaded;
  vault.subscribe(() => useAppStore.setState({ rev: vault.rev }));
  letClosedSetsGo(vault);
  useAppStore.setState({ platform, vault, vaultName: '', rev: vault.rev, screen: 'library' });

  let tail = Promise.resolve();
  uihost.on((call, tool, args, session, known) => {
    // Done on arrival, before `answer` takes its copy, so recalled cards aren't reported as newly
    // learned.
    if (known) recallCards(session, known);
    tail = tail
      .then(() => upToDate)
      .then(() => answer(vault, tool, args, session))
      .catch(
        (error): LibraryReply => ({
          ok: false,
          error: error instanceof Error ? error.message : String(error),
          items: null,
        }),
      )
      .then((reply) => uihost.done(call, reply))
      .catch(console.error);
  });
  // Comes last, when the listener is in place and the vault is loaded.
  await uihost.ready();
}
