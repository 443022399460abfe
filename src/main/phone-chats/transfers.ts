/*
 * Moves a saved chat to another shell for a phone, or takes such a move back. Repeated requests
 * are answered from two maps, one of running moves and one of finished ones. Any other request
 * goes through `run`, which reads the chat, derives its source by engine, checks that it may move,
 * and hands the work to a window. Steps awaited through `still` are tied to the asking device and
 * library.
 */
import type { RemoteKvrMoved } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import {
  type Asking,
  askingOf,
  foreignChat,
  type KvrPorts,
  noSession,
  type Operator,
  receiptOf,
  sidOf,
  type TransferSubmission,
} from './asking.ts';
import { isId, type Transfer, transferOf } from './requests.ts';
import { type SavedChat, sessionOf } from './saved-chat.ts';

/**
 * How many finished moves are kept to answer repeated commands.
 */
const REMEMBERED = 64;

const notMovable = () => new Error(tx('这段对话不能转接'));

/** Moves chats between shells for phones, and takes that back. */
export function createTransfers<Window>(ports: KvrPorts<Window>) {
  const { ledger, isProjectRoot, busy } = ports;
  const finished = new Map<string, RemoteKvrMoved>();
  const running = new Map<string, Promise<RemoteKvrMoved>>();

  type Source = Pick<TransferSubmission, 'from' | 'shell' | 'session'>;

  async function hubSource(chat: SavedChat, { id, to, expectedSession }: Transfer, asking: Asking) {
    const known = await asking.still(ledger.get(asking.vault, id));
    const { project, harness } = chat;
    const { shell } = isRecord(harness) ? harness : {};
    const session = sessionOf(chat);
    // A move must name the session that the chat goes on with. An undo has no `to`, so it passes
    // without one, and its source then carries an empty session.
    const canGoOn = session !== undefined && session === expectedSession;
    if (!isId(shell) || (to !== undefined && !canGoOn)) throw noSession();
    // The chat file alone is not enough: the ledger has to name the same project and shell for
    // this id.
    if (!known || known.project !== project || known.shell !== shell) throw foreignChat();
    return { from: 'harness', shell, session: session ?? '' } satisfies Source;
  }

  /** A chat of our own engines may be moved where the phone may also begin one, and back where a phone has moved it to. */
  async function ownSource(chat: SavedChat, project: string, { id, undo }: Transfer, asking: Asking) {
    // A chat without an engine counts as 'flash'.
    const isEngine = ['flash', 'pro'].includes(String(chat.engine ?? 'flash'));
    if (!isEngine || chat.vibeMode === 'bare' || chat.vibeMode === 'piBare') throw notMovable();
    const known = await asking.still(ledger.get(asking.vault, id));
    // An undo relies on the ledger's entry for this project and shell; a move asks whether the
    // device may use the project.
    const isAllowed = undo
      ? known?.project === project && known.shell === 'zazeduz'
      : await asking.still(ports.projectAllowed(project, asking.device, asking.vault));
    if (!isAllowed) throw new Error(tx('这个工程不在电脑已知的工程里。请先在电脑上打开它。'));
    return { from: 'zazeduz', shell: 'zazeduz', session: '' } satisfies Source;
  }

  async function run(request: Transfer, asking: Asking): Promise<RemoteKvrMoved> {
    const { id, command, to, undo } = request;
    const { device, vault, still } = asking;
    const chat = await still(ports.chat(vault, id));
    const { project }: Partial<SavedChat> = chat ?? {};
    if (!chat || !isProjectRoot(project) || chat.botOwner || chat.side) throw notMovable();
    const source =
      chat.engine === 'harness'
        ? await hubSource(chat, request, asking)
        : await ownSource(chat, project, request, asking);
    if (to === source.shell) throw new Error(tx('已经是这个外壳'));
    const refuseWhileRunning = () => {
      if (busy(sidOf(id))) throw new Error(tx('这段对话正在运行，请等本轮结束后再转接'));
    };
    refuseWhileRunning();
    await still(ports.checkWorkspace(project));
    const window = await still(ports.window(sidOf(id)));
    // Asked a second time because a turn may have begun while the workspace and the window were
    // awaited.
    refuseWhileRunning();
    const what = undo ? { undo } : { to: to! };
    const outcome = await ports.transfer(window, {
      ...{ device, vault, id, project, receipt: receiptOf(device, id, command) },
      ...source,
      ...what,
    });
    // A removed chat gets no ledger entry; otherwise the resulting chat is noted with its new
    // shell.
    if (!outcome.removed) ledger.note(vault, outcome.chat, project, outcome.shell);
    return { accepted: true, ...outcome };
  }

  return (operator: Operator, args: unknown[], isUndo: boolean): Promise<RemoteKvrMoved> => {
    const asking = askingOf(operator, ports.vault);
    const request = transferOf(args, isUndo);
    const { id, command, to, undo, expectedSession } = request;
    // Names a command by device, library, chat and direction, so the same command id in another
    // chat is a different request. `print` adds the remaining arguments, and a running move is
    // shared by equal prints.
    const key = JSON.stringify([asking.device, command, asking.vault, id, isUndo]);
    const done = finished.get(key);
    if (done) return Promise.resolve(done);
    const print = JSON.stringify([key, to, undo, expectedSession]);
    const same = running.get(print);
    if (same) return same;
    // Cleared on failure too. Since `finished` takes successes alone, a failed move can be tried
    // again with the same command.
    const moving = run(request, asking).finally(() => running.delete(print));
    running.set(print, moving);
    return moving.then((moved) => {
      finished.set(key, moved);
      // A Map iterates in insertion order, so the first key is the oldest: the 65th entry pushes
      // out the first.
      for (const oldest of finished.keys()) {
        if (finished.size <= REMEMBERED) break;
        finished.delete(oldest);
      }
      return moved;
    });
  };
}
