/*
 * Takes messages and settings changes from phones and hands each to the window of its chat. `take`
 * checks the arguments and joins a repeated request to the one still running; `send` then settles
 * the target, through `newTarget` for a first message and `knownTarget` otherwise, and starts it
 * in the window. `settings` goes a similar way without a text. One `Asking`, made at the start,
 * goes through all steps of a request, and its `still` wraps the lookups they wait for.
 */
import { randomUUID } from 'node:crypto';
import type { Harness, RemoteKvrAccepted, RemoteKvrMode, RemoteKvrMoved } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { createQueues } from '@lumivane/core/queue';
import {
  type Asking,
  askingOf,
  foreignChat,
  type KvrPorts,
  noSession,
  type Operator,
  receiptOf,
  type ShapedChoice,
  sidOf,
  type Target,
} from './asking.ts';
import { given, isId, isQueueChange, type Message, messageOf, updateOf } from './requests.ts';
import { holdsMessage, type SavedChat, sessionOf } from './saved-chat.ts';
import { createTransfers } from './transfers.ts';

const MOST = 256;
const ACCEPTED: RemoteKvrAccepted = { accepted: true };

/**
 * Makes the order of a choice's keys irrelevant to the print: `{ b: 1, a: 2 }` and `{ a: 2, b: 1
 * }` both give `[['a', 2], ['b', 1]]`. Only the top level is sorted.
 */
const sorted = (choice: unknown) =>
  isRecord(choice) ? Object.entries(choice).sort(([a], [b]) => (a < b ? -1 : 1)) : choice;

/**
 * Lets phones run chats on this computer's outside shells. A phone can write chat files, so where a chat works and on which
 * shell comes from the ledger, and after every wait the device must still have its right.
 */
export function createRemoteKvrTurns<Window>(ports: KvrPorts<Window>) {
  const { ledger, isProjectRoot, choiceShape } = ports;
  // Requests still running, by device and command. An entry goes once its request settles; a
  // repeat after that is recognised in `send`, by the receipt in the saved chat.
  const inFlight = new Map<
    string,
    { print: string; receipt: string; vault: string; isFirst: boolean; done: Promise<RemoteKvrAccepted> }
  >();

  /** A window takes one message and one change of settings for a chat at a time, in the order in which they came. */
  const inOrder = createQueues();

  // `send` calls this only for a message with `first`, hence the assertion. A saved chat may exist
  // already, as long as it has no messages, session or bot owner and names no other project.
  async function newTarget(chat: SavedChat | undefined, { id, first }: Message, choice: ShapedChoice, asking: Asking) {
    const { project, perm: firstPerm } = first!;
    const { messages = [], harness, botOwner, project: former }: Partial<SavedChat> = chat ?? {};
    const hasBegun = messages.length > 0 || (isRecord(harness) && harness.session) || botOwner;
    if (hasBegun || (former && former !== project)) throw new Error(tx('这段对话已经开始，或工程已改变'));
    if (!(await asking.still(ports.projectAllowed(project, asking.device, asking.vault))))
      throw new Error(tx('这个工程不在电脑已知的工程里。请先在电脑上打开它，或用手机的文件夹选择器选取。'));
    return { target: { id, project, shell: choice.shell, firstPerm } satisfies Target, stored: undefined };
  }

  /** The stored chat, where it can go on as the phone expects. */
  async function knownTarget(
    chat: SavedChat | undefined,
    id: string,
    asking: Asking,
    choice: ShapedChoice | undefined,
    expected: string | undefined,
  ) {
    const known = await asking.still(ledger.get(asking.vault, id));
    const stored = isRecord(chat?.harness) ? chat.harness : {};
    const { shell } = stored;
    const session = chat && sessionOf(chat);
    const canGoOn = chat?.engine === 'harness' && isProjectRoot(chat.project) && isId(shell) && session !== undefined;
    if (!canGoOn || (choice && choice.shell !== shell) || (expected !== undefined && expected !== session))
      throw noSession();
    // The chat's file must agree with the ledger, and the target is then built from the ledger's
    // values. A chat that the ledger does not know is refused, however complete its file looks.
    if (!known || known.project !== chat.project || known.shell !== shell) throw foreignChat();
    const target: Target = { id, project: known.project, shell: known.shell, ...(session && { session }) };
    return { target, stored: stored as Partial<Harness> };
  }

  // Decides how a message joins its chat. A queue change goes through whether or not the chat is
  // busy. Otherwise an idle chat needs no mode, and a busy one takes `steer` as it is and any
  // other reply as `followUp`.
  function enterAs(message: Message, isBusy: boolean): RemoteKvrMode | undefined {
    const mode = message.update?.mode;
    if (isQueueChange(mode)) return mode;
    if (!isBusy) return undefined;
    if (message.first) throw new Error(tx('这段对话正在运行，请等本轮结束后发送'));
    return mode === 'steer' ? mode : 'followUp';
  }

  async function send(message: Message, choice: ShapedChoice | undefined, receipt: string, asking: Asking) {
    const { id, text, update, first } = message;
    const { device, vault, still } = asking;
    const chat = await still(ports.chat(vault, id));
    // A repeat whose earlier try got as far as the saved chat: the chat is saved again and the
    // message accepted, without a second start.
    if (holdsMessage(chat, receipt)) {
      await ports.save(id);
      return ACCEPTED;
    }
    const { target, stored } = first
      ? await newTarget(chat, message, choice!, asking)
      : await knownTarget(chat, id, asking, choice, choice && update?.expectedSession);
    await still(ports.checkWorkspace(target.project));
    const harness = choice && (await still(ports.choose(choice, stored)));
    const handedOver = inOrder(`message ${id}`, async () => {
      const window = await still(ports.window(sidOf(id)));
      // Read inside the queue, once the message before has been handed over, and not when the
      // request came in.
      const steer = enterAs(message, ports.busy(sidOf(id)));
      const asked: Target = {
        ...target,
        ...(harness && { harness }),
        ...(update?.perm && { perm: update.perm }),
        ...(steer && { steer }),
      };
      // Before the window stores the message: it counts as taken from then on, also when the application is killed there.
      if (first) ledger.note(vault, id, target.project, target.shell);
      await ports.start(window, {
        device,
        vault,
        text: isQueueChange(steer) ? text.trim() : text,
        receipt,
        target: asked,
      });
    });
    // The window may be drawing, and hear of it later.
    await ports.onceStored(receipt, handedOver);
    return ACCEPTED;
  }

  async function take(operator: Operator, args: unknown[], isFirst: boolean): Promise<RemoteKvrAccepted> {
    const asking = askingOf(operator, ports.vault);
    const message = messageOf(args, isFirst, isProjectRoot);
    const { id, text, command, update, first, choice: wished } = message;
    // A first message has its choice shaped even when none was sent, since `newTarget` reads the
    // shell from it. A reply without a choice stays on the shell in the ledger.
    const choice = first || wished !== undefined ? choiceShape(wished) : undefined;
    if (isQueueChange(update?.mode) && !isId(text.trim())) throw new Error(tx('无效的排队消息编号'));

    const { device, vault } = asking;
    // Made from the request alone, so a phone that sends the same again gets the same receipt.
    const receipt = receiptOf(device, id, command, text);
    const { perm, mode, expectedSession } = update ?? {};
    // All that must match for a request to count as a repeat. The same command and text, sent once
    // plainly and once with mode `steer`, give two prints, and the second is refused while the
    // first runs.
    const print = JSON.stringify([vault, receipt, first, perm, mode, expectedSession, sorted(choice)]);
    const key = JSON.stringify([device, command]);
    const earlier = inFlight.get(key);
    if (earlier) {
      // A phone that was away may know the chat's session already, and then sends its first message as a reply.
      const followsFirst = earlier.isFirst && !first && earlier.receipt === receipt && earlier.vault === vault;
      if (earlier.print === print || followsFirst) return earlier.done;
      throw new Error(tx('重复的请求编号'));
    }
    if (inFlight.size >= MOST) throw new Error(tx('正在处理其他远程回复，请稍后再试'));
    // No await lies between the lookup above and the entry below, so two equal requests cannot
    // both start. The `finally` callback runs only after this code has finished, so it cannot
    // delete the entry before it is set.
    const done = send(message, choice, receipt, asking).finally(() => inFlight.delete(key));
    inFlight.set(key, { print, receipt, vault, isFirst, done });
    return done;
  }

  async function settings(operator: Operator, args: unknown[]): Promise<RemoteKvrAccepted> {
    const asking = askingOf(operator, ports.vault);
    const [id, wished, ...others] = given(args);
    const update = updateOf(wished);
    if (!isId(id) || others.length > 0 || (update.harness === undefined && !update.perm))
      throw new Error(tx('无效的 Corvash 会话设置'));
    const choice = update.harness === undefined ? undefined : choiceShape(update.harness);

    // Runs wholly inside the queue, from reading the chat on, so a change is checked only after
    // the one before it has been handed over.
    async function apply(chatId: string): Promise<RemoteKvrAccepted> {
      const { device, vault, still } = asking;
      const chat = await still(ports.chat(vault, chatId));
      const { target, stored } = await knownTarget(chat, chatId, asking, choice, update.expectedSession);
      const harness = choice && (await still(ports.choose(choice, stored)));
      const window = await still(ports.window(sidOf(chatId)));
      const { perm } = update;
      const asked: Target = { ...target, settingsOnly: true, ...(harness && { harness }), ...(perm && { perm }) };
      // The random part gives each change a receipt of its own, so two equal changes are both
      // handed over.
      await ports.start(window, {
        device,
        vault,
        text: '',
        receipt: receiptOf(device, chatId, randomUUID()),
        target: asked,
      });
      return ACCEPTED;
    }
    return inOrder(`settings ${id}`, () => apply(id));
  }

  const transfers = createTransfers(ports);
  return {
    first: (operator: Operator, ...args: unknown[]) => take(operator, args, true),
    reply: (operator: Operator, ...args: unknown[]) => take(operator, args, false),
    settings: (operator: Operator, ...args: unknown[]) => settings(operator, args),
    transfer: (operator: Operator, ...args: unknown[]): Promise<RemoteKvrMoved> => transfers(operator, args, false),
    undoTransfer: (operator: Operator, ...args: unknown[]): Promise<RemoteKvrMoved> => transfers(operator, args, true),
  };
}
