import type { PartFrame } from '@lumivane/core/remote';

interface Text {
  held: number;
  of: number;
  pieces: string[];
}

/** Puts the pieces of a page's long calls together, also those that come twice or over several connections. */
export function createParts(largest: number) {
  const texts = new Map<number, Text>();

  function begin(part: number, of: number): Text {
    // A page sends one after the other: what it has left unfinished won't go on.
    for (const [id, text] of texts) if (text.held < text.of) texts.delete(id);
    const text = { held: 0, of, pieces: [] };
    texts.set(part, text);
    return text;
  }

  /** Gives how much of the text is here, and all of it once with its last piece. */
  return ({ part, at, of, text }: PartFrame): { held: number; whole?: string } => {
    const known = texts.get(part) ?? begin(part, of);
    const end = at + text.length;
    if (at > known.held || end <= known.held || end > Math.min(known.of, largest)) return { held: known.held };
    known.pieces.push(text.slice(known.held - at));
    known.held = end;
    if (end < known.of) return { held: end };
    const whole = known.pieces.join('');
    known.pieces = [];
    return { held: end, whole };
  };
}
