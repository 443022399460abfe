/*
 * Connects delegated sessions to the application: createDelegations gets its windows, requests,
 * limits and library from here, and a bot's run gets the tools that use them. A takeover from a
 * window does not go through the sessions but straight into the store, where they read the mark
 * again before acting. For both to see the same records, the folder given to openDelegations has
 * to be the bots folder inside the data folder.
 */
import { join } from 'node:path';
import type { BotHost, DelegationReport, PendingDelegation } from '@lumivane/ai/bots/host';
import type { ToolsetContext, VaultRef } from '@lumivane/ai/bots/ports';
import type { BotTool } from '@lumivane/ai/bots/tools';
import { type AppWindow, getFolder } from '@lumivane/runtime';
import { turnOf } from '../../agent/index.ts';
import { enabledMcpNames } from '../../connectors/index.ts';
import { corvashIfLoaded } from '../../corvash/index.ts';
import { forgetTrust, holdDelegation, rememberFolder } from '../../guard/index.ts';
import { resolvedVaultRoot } from '../../library/index.ts';
import { aiStatus } from '../../models/index.ts';
import { cliRequest, cliTurn, execWindow } from '../../outside-agents/index.ts';
import { isInside, realOf } from '../../workspace/index.ts';
import { extraReadOk } from '../computer/index.ts';
import { vaultRef } from '../store/index.ts';
import { createDelegations } from './sessions.ts';
import { DelegationStore } from './store.ts';
import { delegationTools } from './tools.ts';

/**
 * Session abc becomes .vibe::abc. Stopping, limits and trust are all keyed by this form, so a bare
 * id would miss them.
 */
const sidOf = (session: string) => `.vibe::${session}`;

/**
 * The turn may belong to either of two engines, so both are told. One that has no such turn, or is
 * not loaded, is skipped.
 */
function endTurn(session: string): void {
  turnOf(sidOf(session))?.stop();
  corvashIfLoaded()?.corvashAbort(sidOf(session));
}

/** The application's own folder holds keys, but also the folders of chats that have no project. */
function isProjectForBots(folder: string): boolean {
  // With the data folder /d and the library /d/lib, /d/keys is refused and /d/lib/.vibe/files/c1
  // passes. A folder outside /d needs only extraReadOk, which the others must satisfy as well.
  const [real, data, library] = [folder, getFolder('userData'), resolvedVaultRoot()].map(realOf) as [
    string,
    string,
    string,
  ];
  return extraReadOk(folder) && (!isInside(real, data) || isInside(real, join(library, '.vibe', 'files')));
}

/**
 * Worked out at each call, so that a change of library during a start shows as a different root
 * and the start is refused.
 */
const openLibrary = () => vaultRef(resolvedVaultRoot()).root;
const storeIn = (folder: string) => new DelegationStore(join(folder, 'zarize'));

/** Answers a window who leads a delegated session, and lets the user take it over or give it back. */
export async function delegationOwner(
  startHost: () => Promise<BotHost | null>,
  { botId, chatId }: { botId: string; chatId: string },
  session: string,
  human?: boolean,
): Promise<boolean> {
  const [store, library] = [storeIn(join(getFolder('userData'), 'bots')), openLibrary()];
  const record = store.read(library, { botId, chatId }, session);
  // Without a boolean this is only a question. Setting the mark to what it already is saves
  // nothing and does not wake the host.
  if (typeof human !== 'boolean' || human === Boolean(record.human)) return Boolean(record.human);
  store.save(library, { botId, chatId }, { ...record, human });
  // Trust is dropped when the bot gets the session back, not when the user takes it over.
  if (!human) forgetTrust(sidOf(session));
  // A record has a runId only if its owner had one. The mark is already saved here, so it holds
  // even if no host can be started.
  if (record.runId) {
    const host = await startHost();
    await host?.delegationOwnerChanged(vaultRef(library), { id: record.runId, botId, chatId }, session, human);
  }
  return human;
}

export function openDelegations(folder: string, log: (tag: string, ...values: unknown[]) => void) {
  const store = storeIn(folder);
  const sessions = createDelegations({
    store,
    library: openLibrary,
    request: cliRequest,
    pickWindow: () => execWindow(),
    turn: (window: AppWindow, ...turn) => cliTurn(window, ...turn),
    // Called from begin with the session's id. The function that comes back lifts the limits, and
    // is called once the turn is over.
    hold(session, { action, readOnly, noCommit, scope }) {
      const limits = { botReadOnly: readOnly, botEditOnly: noCommit, botTools: scope };
      return holdDelegation(sidOf(session), limits, action === 'adopt');
    },
    endTurn,
    log,
  });
  const models = async () => (await aiStatus()).available.map(({ provider, id }) => ({ provider, model: id }));
  const ports = {
    sessions,
    store,
    models,
    servers: enabledMcpNames,
    mayUse: isProjectForBots,
    remember: rememberFolder,
  };

  /** The tools by which a run's bot hands over work. */
  function delegating(library: VaultRef, context: ToolsetContext, report: DelegationReport): BotTool[] {
    // Read once, when the tools are made, so later reports go to this run whatever the context
    // says by then.
    const { id, botId, chatId } = context.run();
    return delegationTools(ports, library, context, (...news) => report({ id, botId, chatId }, ...news));
  }

  function pendingZarize({ root }: VaultRef, botId: string, chatId: string): PendingDelegation[] {
    try {
      return store.pending(root, { botId, chatId }, (id) => sessions.isBotZarizeLive(root, id));
    } catch (error) {
      // One record that can't be read must not keep the results of all other chats.
      log('zarize-pending', chatId, String(error));
      return [];
    }
  }

  // The rest are bot, chat and session, in that order. One left out matches all, so a library
  // alone stops everything in it.
  const stopZarize = ({ root }: VaultRef, ...which: string[]) => sessions.stopBotZarize(root, ...which);
  return { sessions, delegating, pendingZarize, stopZarize };
}
