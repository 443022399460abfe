interface WireBlock {
  type?: string;
  image_url?: { url?: string };
}

function asAudio(block: WireBlock): object {
  const url = block?.type === 'image_url' ? (block.image_url?.url ?? '') : '';
  const head = /^data:audio\/(?:x-)?([^;,]+);base64,/i.exec(url);
  if (!head) return block;
  const format = head[1].toLowerCase();
  return {
    type: 'input_audio',
    input_audio: { data: url.slice(head[0].length), format: format === 'mpeg' ? 'mp3' : format },
  };
}

/** The list itself when `change` leaves every item as it is. */
function changedList<T>(list: T[], change: (item: T) => T): T[] {
  const changed = list.map(change);
  return changed.some((item, i) => item !== list[i]) ? changed : list;
}

/** Audio clips ride through the loop in image blocks; this makes them audio parts. A body without any comes back itself. */
export function openaiAudioPayload<Body>(body: Body): Body {
  const { messages } = (body ?? {}) as { messages?: { content?: unknown }[] };
  if (!Array.isArray(messages)) return body;
  const rewritten = changedList(messages, (message) => {
    const content = Array.isArray(message.content) ? changedList(message.content, asAudio) : message.content;
    return content === message.content ? message : { ...message, content };
  });
  return rewritten === messages ? body : { ...body, messages: rewritten };
}
