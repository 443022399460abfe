/*
 * Lists the library's sets and groups as an indented column of places and moves the given keys to
 * the one clicked. The shelf's tree is flattened by `placesIn`, parents before their children,
 * under a first row for the top level. Places that can't take the keys stay visible but disabled,
 * so the outline keeps its shape.
 */
import type { SetKey } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { Folder, Layers, Library } from 'lucide-react';
import { Modal } from '../../../kit/controls/index.ts';
import { moveKeys } from '../commands.ts';
import { closeShelfDialog } from '../open-dialog.ts';
import { PlaceList } from '../PlaceList.tsx';
import { hasKids, isGroup, isWithin } from '../tree/questions.ts';
import type { Shelf } from '../tree/use-shelf.ts';

/**
 * Bounds the recursion: what lies deeper than 32 levels isn't offered.
 */
const DEEPEST = 32;

interface Place {
  key: SetKey | null;
  name: string;
  /**
   * 0 for the library itself, 1 for what lies directly in it. Each level indents by 18, so a row
   * at depth 2 starts at 10 + 36 = 46.
   */
  depth: number;
}

function placesIn(shelf: Shelf, parent: SetKey | null = null, depth = 1): Place[] {
  const { tree, vault, nameOf } = shelf;
  if (depth > DEEPEST) return [];
  // Keys that are neither a set in the vault nor a group are skipped, together with all below
  // them.
  const keys = (tree.children.get(parent) ?? []).filter((key) => vault.sets.has(key) || isGroup(tree, key));
  return keys.flatMap((key) => [{ key, name: nameOf(key), depth }, ...placesIn(shelf, key, depth + 1)]);
}

/** Asks for the new parent of sets and groups. */
export function MoveSetsDialog({ shelf, keys }: { shelf: Shelf; keys: SetKey[] }) {
  const { tree, canKids, nameOf } = shelf;
  const [first] = keys;
  const parentOf = (key: SetKey) => tree.parent.get(key) ?? null;
  // Only the first key decides which place is marked as the present one. Undefined, unlike null,
  // matches no row.
  const current = first === undefined ? undefined : parentOf(first);
  // Refuses a place where all keys already are, one inside a moved key, which would make a loop,
  // and one that can't have children. With `b` under `a` and `c` at the top, `a` stays open, since
  // `c` isn't there yet.
  const isRefused = (target: SetKey | null) =>
    keys.every((key) => parentOf(key) === target) ||
    keys.some((key) => isWithin(tree, target, key)) ||
    (target !== null && !canKids(target));
  return (
    <Modal
      title={keys.length === 1 && first ? tx('把「{name}」移到', { name: nameOf(first) }) : tx('移到')}
      width={420}
      onClose={closeShelfDialog}
    >
      <PlaceList rows={[{ key: null, name: tx('集合库'), depth: 0 }, ...placesIn(shelf)]}>
        {({ key, name, depth }) => {
          const Icon = key === null ? Library : isGroup(tree, key) || hasKids(tree, key) ? Folder : Layers;
          return (
            <button
              type="button"
              className="place"
              style={{ paddingInlineStart: 10 + depth * 18 }}
              disabled={isRefused(key)}
              aria-current={key === current || undefined}
              onClick={() => {
                // The dialog doesn't wait for the move to end.
                closeShelfDialog();
                void moveKeys(keys, key);
              }}
            >
              <Icon size={15} aria-hidden />
              <span>{name}</span>
              {key === current && <small>{tx('现在在这里')}</small>}
            </button>
          );
        }}
      </PlaceList>
    </Modal>
  );
}
