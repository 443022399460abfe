// Mends, before they are read, pieces of chat completions in which servers depart from the format.

interface CallPiece {
  index?: number;
  id?: string | null;
  function?: { name?: string | null; arguments?: unknown };
}

interface Delta {
  content?: unknown;
  reasoning_content?: unknown;
  reasoning?: unknown;
  tool_calls?: CallPiece[];
}

interface Choice {
  delta?: Delta;
  finish_reason?: unknown;
}

const [OPEN, CLOSE] = ['<think>', '</think>'];

/** How much of a text's end may be the beginning of a tag. */
const openEnd = (text: string, tag: string): number =>
  [...tag].findLastIndex((_, length) => length > 0 && text.endsWith(tag.slice(0, length)));

/** Parts the thoughts from the words where a server of local models sends both as one text. */
function createParting() {
  let phase: 'begin' | 'thought' | 'words' = 'begin';
  let hasParted = false;
  let held = '';

  function part(delta: Delta, isLast: boolean): void {
    if (phase === 'begin') {
      const text = held.trimStart();
      if (OPEN.startsWith(text) && text !== OPEN && !isLast) return;
      hasParted = text.startsWith(OPEN);
      phase = hasParted ? 'thought' : 'words';
      if (phase === 'words') delta.content = held;
      held = text.slice(OPEN.length);
    }
    if (phase === 'words') return;
    const end = held.indexOf(CLOSE);
    const until = end >= 0 ? end : held.length - (isLast ? 0 : Math.max(0, openEnd(held, CLOSE)));
    delta.reasoning_content = held.slice(0, until);
    if (end >= 0) {
      phase = 'words';
      delta.content = held.slice(end + CLOSE.length).trimStart();
    }
    held = held.slice(until);
  }

  function partThoughts({ delta, finish_reason }: Choice): void {
    if (!delta || phase === 'words') return;
    if (delta.reasoning_content || delta.reasoning) phase = 'words';
    else if (typeof (delta.content ?? '') === 'string' && (delta.content || finish_reason)) {
      held += delta.content ?? '';
      delta.content = '';
      part(delta, Boolean(finish_reason));
    }
  }
  return { partThoughts, hasParted: () => hasParted };
}

/** Tells several calls apart where a server numbers each one alike, and writes arguments that come unwritten. */
function createCallMender(): (calls: CallPiece[]) => void {
  const ids = new Map<number, string>();
  /** Where a call really stands, by the number that the server gives it. */
  const places = new Map<number, number>();
  return (calls) => {
    for (const call of calls) {
      const given = call.function?.arguments;
      if (call.function && typeof given === 'object' && given) call.function.arguments = JSON.stringify(given);
      if (call.index === undefined) continue;
      const place = places.get(call.index) ?? call.index;
      // Others give each piece of one call an id of its own.
      const isOther = call.id && call.function?.name && (ids.get(place) ?? call.id) !== call.id;
      if (isOther) places.set(call.index, Math.max(...ids.keys()) + 1);
      call.index = places.get(call.index) ?? call.index;
      if (call.id) ids.set(call.index, call.id);
    }
  };
}

export function createPieceMender() {
  const { partThoughts, hasParted } = createParting();
  const mendCalls = createCallMender();
  function mendPiece(event: unknown): void {
    const [choice] = (event as { choices?: Choice[] | null } | null)?.choices ?? [];
    if (!choice) return;
    partThoughts(choice);
    mendCalls(choice.delta?.tool_calls ?? []);
  }
  return { mendPiece, hasParted };
}
