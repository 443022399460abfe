/*
 * Turns a conversation into the plain form that the engine reads, and applies to that form what
 * the engine wants shortened. In sight.ts, shortenHistory calls toNeutral first, sends the result
 * to the engine, and hands the view that comes back to applyHistoryView with the same messages.
 * Both lists of toNeutral run in step: refs[i][k] is the index of the conversation message behind
 * result k of neutral message i, which is how a digest finds its way back.
 */
import type { HistoryView, NeutralMessage } from '@lumivane/core/music';
import { type Message, textOf, toolCallsOf } from '../../messages/index.ts';

/**
 * Text that isn't JSON comes back unchanged, so a plain error message from a tool can't stop the
 * conversion. Text that happens to be JSON loses its string form: "12" becomes the number 12.
 */
function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

/** The conversation as the engine reads it. `refs` names, for each tool message, the messages its results come from. */
export function toNeutral(messages: readonly Message[]): { neutral: NeutralMessage[]; refs: number[][] } {
  const neutral: NeutralMessage[] = [];
  const refs: number[][] = [];
  // The run of tool results that is still open. Results that follow one another directly share a
  // single tool message.
  let group: { results: NonNullable<NeutralMessage['results']>; from: number[] } | undefined;
  const add = (message: NeutralMessage, from: number[] = []) => {
    neutral.push(message);
    refs.push(from);
  };
  for (const [index, message] of messages.entries()) {
    const text = textOf(message, '');
    if (message.role === 'toolResult') {
      if (!group) {
        group = { results: [], from: [] };
        // The message and its refs entry hold the very arrays of the group, so the pushes below
        // fill them after they were added. With copies here both would stay empty.
        add({ role: 'tool', results: group.results }, group.from);
      }
      group.results.push({ id: message.toolCallId, name: message.toolName, result: parsed(text) });
      group.from.push(index);
      continue;
    }
    // A message of another role closes the run, even a system message, which adds nothing itself.
    // User, assistant and two results at 0 to 3 give three neutral messages, with refs [[], [],
    // [2, 3]].
    group = undefined;
    if (message.role === 'user') add({ role: 'user', text });
    else if (message.role === 'assistant') {
      const calls = toolCallsOf(message).map(({ id = '', name, arguments: args }) => ({ id, name, args: args ?? {} }));
      add({ role: 'model', text, tool_calls: calls });
    }
  }
  return { neutral, refs };
}

/** A copy with what the engine leaves out of earlier rounds. Places that don't exist change nothing. */
export function applyHistoryView(
  messages: readonly NeutralMessage[],
  { replace, shortenNotes = [], dropAudio = [] }: HistoryView,
): NeutralMessage[] {
  // The copies are shallow: a result that no digest replaces stays the same object as in the given
  // messages. shortenHistory compares by identity to tell what has changed, so a deep copy would
  // make each result look shortened.
  const shown = messages.map((message) => ({ ...message }));
  for (const [key, { digest }] of Object.entries(replace)) {
    // A key is the message's index and the result's place in it, both from 0: "2.1" is the second
    // result of the third message.
    const [at, place] = key.split('.').map(Number);
    const results = shown[at!]?.results;
    // with() makes a new array, so the given message keeps its results. As they are read from the
    // copy each time, a second digest for the same message keeps the first.
    if (results?.[place!]) shown[at!]!.results = results.with(place!, { ...results[place!]!, result: digest });
  }
  for (const index of shortenNotes) {
    // The failed checks are read from the given message; a missing or an empty list both end as 无.
    const fails = messages[index]?.meta?.fails?.map(String).join(', ') || '无';
    if (shown[index]) shown[index].text = `【宿主】（旧）这一轮之后出口检查没过：${fails}`;
  }
  for (const index of dropAudio) delete shown[index]?.audio;
  return shown;
}
