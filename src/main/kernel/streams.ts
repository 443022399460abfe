import type { KernelMessage } from '@lumivane/core/channels';

type Tell = (message: KernelMessage) => void;
type Stream = Extract<KernelMessage, { type: 'stream' }>;

const GATHER_MS = 50;
/** Of more text in that time only the end is told: a notebook keeps no more of it. */
const LONGEST = 200_000;

/** Passes messages on, with what is printed in quick succession joined: a loop prints faster than a window can follow. */
export function gatherStreams(tell: Tell): Tell {
  let gathered: Stream[] = [];
  let timer: NodeJS.Timeout | undefined;

  function flush(): void {
    clearTimeout(timer);
    timer = undefined;
    const streams = gathered;
    gathered = [];
    for (const stream of streams)
      tell(stream.text.length > LONGEST ? { ...stream, text: `…${stream.text.slice(-LONGEST)}` } : stream);
  }

  return (message) => {
    if (message.type !== 'stream') {
      flush();
      return tell(message);
    }
    const same = gathered.find(({ id, name }) => id === message.id && name === message.name);
    if (same) same.text += message.text;
    else gathered.push({ ...message });
    timer ??= setTimeout(flush, GATHER_MS);
  };
}
