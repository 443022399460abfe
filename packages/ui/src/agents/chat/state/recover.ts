// A page that reloads in mid-turn misses events. What they told is still in the model's history.

import {
  type ChatMessage,
  closeAnswer,
  isEmptyAnswer,
  markerOf,
  startedCall,
  type ToolCall,
  withFailedWidget,
  withWidget,
} from '@lumivane/ai/chat';
import { blocksOf, isUserTurn, type Message, textOf } from '@lumivane/ai/messages';

const SHOWN_OUTPUT = 20_000;

interface ToolDetails {
  exitCode: number;
  diff: string;
  patch: string;
}

/** An answer begins on the page a moment after its interjected question has entered the history. */
const LATENCY = 1000;

/** The id of a question in the history. Pi's bear none, and are told by their words, which may have been said before. */
function turnOf(question: Message, [first, answer, ...later]: readonly ChatMessage[]): string | undefined {
  if (question.lumivane?.turn || !isUserTurn(question)) return question.lumivane?.turn;
  if (!answer?.started || question.timestamp < answer.started - LATENCY) return undefined;
  const said = textOf(question);
  return [first!, ...later].findLast(({ role, text, sent = text }) => {
    return role === 'user' && (said === sent || said.startsWith(`${sent}\n\n`));
  })?.cp;
}

function rebuildAnswer(known: ChatMessage | undefined, entries: readonly Message[]): ChatMessage {
  const knownCalls = new Map(known?.tools.map((call) => [call.id, call]));
  const results = new Map(entries.flatMap((entry) => (entry.role === 'toolResult' ? [[entry.toolCallId, entry]] : [])));
  let text = '';
  let thinkText = '';
  const tools: ToolCall[] = [];
  for (const entry of entries) {
    if (entry.role !== 'assistant') continue;
    text += textOf(entry, '');
    for (const block of blocksOf(entry)) {
      if (block.type === 'thinking') thinkText += block.thinking;
      if (block.type !== 'toolCall') continue;
      const result = results.get(block.id);
      const seen = knownCalls.get(block.id);
      const started = () =>
        withWidget(startedCall(block.id, block.name, block.arguments), block.arguments, seen?.widget?.id);
      const call = { ...(seen && !seen.widget?.partial ? seen : started()), at: text.length };
      text += markerOf(call);
      knownCalls.delete(block.id);
      if (call.status !== 'run' || !result) tools.push(call);
      else {
        // Pi calls by this name a listing with line numbers.
        const { exitCode, diff, patch = diff } = (result.details ?? {}) as Partial<ToolDetails>;
        const kvr = { out: textOf(result).slice(0, SHOWN_OUTPUT), exit: exitCode, diff: patch };
        const ended = result.isError ? withFailedWidget(call, kvr.out) : call;
        tools.push({ ...ended, status: result.isError ? 'err' : 'ok', kvr });
      }
    }
  }
  // Calls that the history does not hold, such as a compaction, keep their place.
  const all = [...tools, ...knownCalls.values()].sort((a, b) => (a.at ?? 0) - (b.at ?? 0));
  return { ...known, role: 'assistant', text, tools: all, ...(thinkText && { think: true, thinkText }) };
}

/** The messages with everything after the user message `from` as the history has it. */
export function recoverAnswers(messages: ChatMessage[], transcript: readonly Message[], from: string): ChatMessage[] {
  const index = messages.findLastIndex(({ cp }) => cp === from);
  const shown = messages.slice(index);
  const start = index < 0 ? -1 : transcript.findLastIndex((entry) => turnOf(entry, shown) === from);
  if (start < 0) return messages;

  const exchanges: { question: Message; entries: Message[] }[] = [];
  for (const entry of transcript.slice(start)) {
    if (isUserTurn(entry) || exchanges.length === 0) exchanges.push({ question: entry, entries: [] });
    else exchanges.at(-1)!.entries.push(entry);
  }
  const recovered = exchanges.flatMap(({ question, entries }, position): ChatMessage[] => {
    const cp = turnOf(question, shown);
    const at = cp === undefined ? -1 : messages.findLastIndex((message) => message.cp === cp);
    const known = at >= 0 && messages[at + 1]?.role === 'assistant' ? messages[at + 1] : undefined;
    const asked: ChatMessage = messages[at] ?? { role: 'user', text: textOf(question), tools: [], cp };
    const answer = rebuildAnswer(known, entries);
    if (position === exchanges.length - 1) return [asked, { ...answer, unfinished: true }];
    return isEmptyAnswer(answer) ? [asked] : [asked, closeAnswer(answer)];
  });
  return [...messages.slice(0, index), ...recovered];
}
