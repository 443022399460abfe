import type { Change, Edit, Piece } from '@lumivane/core/conversations';
import { questionFrom } from './file.ts';
import { isRecord } from './shape.ts';

// Who may not approve says nothing in an agent's name, and changes no word that was said.

type Open = true | { readonly [name: string]: Open };

/** What a person does in messages that stand there. "*" is every entry of a list. */
const OPEN: Open = { tools: { '*': { widget: { state: true, h: true } } }, asks: { '*': { status: true } } };

function openPart(edit: Edit, open: Open): Edit | undefined {
  if (open === true) return edit;
  if (!('in' in edit)) return undefined;
  const parts = Object.entries(edit.in).flatMap(([name, inner]) => {
    const inside = Object.hasOwn(open, name) ? open[name] : open['*'];
    const part = inner && inside && openPart(inner, inside);
    return part ? [[name, part]] : [];
  });
  const { id } = edit;
  return parts.length > 0 ? { in: Object.fromEntries(parts), ...(id !== undefined && { id }) } : undefined;
}

/** A message that nobody has got yet. What is taken back has its words from whoever had them. */
function newPiece({ id, before, rest }: Piece<unknown>, away?: unknown[]): Piece<unknown>[] {
  const [question] = rest;
  if (away) return [{ ...{ id, at: 0, before }, rest: away, isNew: true }];
  if (!isRecord(question) || question.unsent !== true) return [];
  const said = { ...questionFrom({ ...question, sent: undefined }, id), unsent: true };
  return [{ ...{ id, at: 0, before }, rest: [said], isNew: true }];
}

/** Of what a page changes, what anybody may do there: go back and forth, use widgets. `away` has what was taken away last. */
export function limitChange(
  { pieces, gone }: Change<unknown>,
  away: (id: string) => unknown[] | undefined,
): Change<unknown> {
  const open = pieces.flatMap((piece) => {
    const { id, edits = {}, isNew } = piece;
    if (isNew) return newPiece(piece, away(id));
    const parts = Object.entries(edits).flatMap(([index, edit]) => {
      const part = edit && openPart(edit, OPEN);
      return part ? [[index, part]] : [];
    });
    return parts.length > 0 ? [{ id, edits: Object.fromEntries(parts), rest: [], isNew }] : [];
  });
  return { pieces: open, gone };
}
