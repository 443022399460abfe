import { stripWidgetMarkers } from '@lumivane/ai/widgets';
import { tx } from '@lumivane/core/i18n';
import type { ChatMessage } from '../chat/index.ts';

/**
 * A turn as a terminal shows it: the answer's text, and a line for each interjection, tool call and waiting card. Give the
 * function the turn's messages whenever they change; it returns what is new.
 */
export function followTurn(toolLabel: (name: string) => string): (messages: ChatMessage[]) => string {
  /** By the message's place in the turn. */
  const written: string[] = [];
  const told = new Set<string>();
  let midLine = false;

  return (messages) => {
    let news = '';
    const write = (text: string, onNewLine: boolean) => {
      if (!text) return;
      news += onNewLine && midLine ? `\n${text}` : text;
      midLine = !text.endsWith('\n');
    };
    const tellOnce = (id: string, line: () => string) => {
      if (!told.has(id)) write(`${line().replace(/\s+/g, ' ')}\n`, true);
      told.add(id);
    };
    for (const [at, { role, text: marked, auto, tools, approvals = [], asks = [] }] of messages.entries()) {
      const text = stripWidgetMarkers(marked);
      // The command line knows by this that its interjection was taken.
      if (role === 'user' && at > 0 && !auto) tellOnce(`${at} words`, () => `› ${text}`);
      if (role !== 'assistant') continue;
      const before = written[at] ?? '';
      // A request that is sent again takes its text back; a terminal can't, so it goes on from the last line they share.
      const goesOn = text.startsWith(before);
      if (goesOn || !before.startsWith(text)) {
        write(text.slice(goesOn ? before.length : sharedLines(before, text)), !goesOn || !before);
        written[at] = text;
      }
      for (const { id, name, detail } of tools)
        tellOnce(`${at} call ${id}`, () => `· ${[toolLabel(name), detail].filter(Boolean).join(' ')}`);
      for (const { id, title, status } of [...approvals, ...asks])
        if (status === 'wait')
          tellOnce(`card ${id}`, () => `? ${tx('请到 Lumivane 里回答：{title}', { title: title ?? '' })}`);
    }
    return news;
  };
}

/** The length of the whole lines with which both texts begin. */
function sharedLines(one: string, other: string): number {
  let same = 0;
  while (same < one.length && one[same] === other[same]) same++;
  return one.slice(0, same).lastIndexOf('\n') + 1;
}
