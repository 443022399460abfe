/*
 * Reports from delegated conversations are brought into the chat that started them, and a finished
 * one also wakes the bot that handed over the work. reportDelegation checks the chat and the bot,
 * builds the wake and lets writeReport store wake and line within the chat's queue. The receipt
 * ties the parts together: it marks the line and forms the id of the wake, so a report sent again
 * is recognised. The answer is true once the report is stored or was there already, and false if
 * it was not taken.
 */
import type { BotId, NewBotLine, RunId } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { outsideContent } from '../../texts/index.ts';
import type { LiveChat, VaultState } from '../engine.ts';
import type { DelegationReport } from '../options.ts';
import { appendChatLine, emitLine } from './chat-log.ts';
import { leaveInbox } from './inbox.ts';
import { queueWake } from './wakes.ts';

/** How a report begins, with what the owner reads of it. */
const REPORTS: [beginning: RegExp, line: () => string][] = [
  [/^(Zarize 本轮已结束|Zarize turn finished)(?=\s|$)/, () => tx('Zarize 本轮已结束')],
  [/^(Zarize 任务失败|Zarize task failed)(?=\s|$)/, () => tx('Zarize 任务失败')],
  [/^(Zarize 任务已取消|Zarize task cancelled)(?=\s|$)/, () => tx('Zarize 任务已取消')],
  [/^Zarize · /, () => tx('Zarize 任务未完成')],
  [
    /^(等待你在 Zarize 原会话中处理|Waiting for you in the original Zarize chat)(?= · |$)/,
    () => tx('Zarize 需要你处理请求'),
  ],
  [
    /^(审批或提问已处理，会话已继续|Approval or question handled; the session continued)$/,
    () => tx('Zarize 已继续运行'),
  ],
];

/** A report as one line of the chat. */
export const zarizeNoticeLine = (text: string): string =>
  REPORTS.find(([beginning]) => beginning.test(text))?.[1]() ?? text;

/** Who may hand over work from a chat. */
export const botsOf = ({ chat }: LiveChat): BotId[] => (chat.kind === 'group' ? (chat.members ?? []) : [chat.botId]);

/** A delegated conversation reports to the chat that started it. */
export const reportDelegation =
  (library: VaultState): DelegationReport =>
  async (run, delegation, text, finished, receipt) => {
    const live = library.chats.get(run.chatId);
    // The bot must still belong to the chat when the report arrives; in a group that means being a
    // member.
    if (!library.active || !live || !library.bots.get(run.botId)?.mine || !botsOf(live).includes(run.botId))
      return false;
    const source = `Zarize ${delegation}`;
    const { clock, newId, log } = library.host.ports;
    // The id comes from the receipt, so the same report makes the same wake each time: receipt 'r'
    // gives 'wr'. Without a receipt each report gets a new id and cannot be recognised later.
    const wake = {
      id: `w${receipt ?? newId()}`,
      resumeOf: run.id,
      botId: run.botId,
      text: outsideContent(source, text),
      taint: { kind: 'bot', ref: source, at: clock.now() },
      zarizeReport: true,
    } as const;
    // Both the search for an earlier line and the writing happen inside one job of the queue, so
    // the same report arriving twice at once is not written twice. An unfinished report passes no
    // wake: it shows as a line marked working and leaves the bot alone.
    return live
      .q(() =>
        writeReport(library, live, finished ? wake : undefined, {
          t: 'line',
          text: zarizeNoticeLine(text),
          zarize: delegation,
          ...(!finished && { working: true }),
          runId: run.id,
          ...(live.chat.kind === 'group' && { bot: run.botId }),
          ...(receipt !== undefined && { receipt }),
        }),
      )
      .then(
        () => true,
        (error) => {
          log('bot-zarize-report', delegation, String(error).slice(0, 300));
          // A failure becomes false instead of a rejection, so the sender knows that the report is
          // still its own to deliver.
          return false;
        },
      );
  };

/** The wake comes first: the line tells the sender that nothing is left to do. */
async function writeReport(
  library: VaultState,
  live: LiveChat,
  wake: Parameters<typeof queueWake>[2] | undefined,
  line: NewBotLine & { t: 'line' },
): Promise<void> {
  const { botId, id } = live.chat;
  // The chat is read without a limit, since the earlier line may lie far back. Without a receipt
  // there is nothing to look for, and the reading is spared.
  const lines = line.receipt === undefined ? [] : await library.vs.chats.events(botId, id);
  // The line is written last, so where it exists the wake was dealt with too, and the report
  // counts as taken.
  if (lines.some((other) => other.t === 'line' && other.receipt !== undefined && other.receipt === line.receipt))
    return;
  // After a crash between the two writes the wake is still in the inbox under the same id. Then
  // only the missing line is added.
  if (wake && !library.inbox.some((item) => item.id === wake.id)) await queueWake(library, id, wake);
  try {
    await appendChatLine(library, live, line);
  } catch (error) {
    // Without its line the report counts as not taken, so the wake is withdrawn and a later
    // attempt starts afresh. An error while withdrawing is swallowed, so that the first error is
    // the one passed on.
    if (wake?.id) await leaveInbox(library, new Set([wake.id])).catch(() => {});
    throw error;
  }
}

/** Tells the chat who leads a delegated conversation now. */
export const delegationOwnerChanged = (
  library: VaultState,
  { id: runId, botId, chatId }: { id: RunId; botId: BotId; chatId: string },
  delegation: string,
  human: boolean,
): Promise<boolean> =>
  emitLine(library, botId, chatId, {
    t: 'line',
    text: human ? tx('你接手了它交给 Zarize 的对话') : tx('你把 Zarize 的对话交还给了它'),
    zarize: delegation,
    runId,
  });
