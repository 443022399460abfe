/*
 * Draws one box of a relation scene as a button, placed and sized by the box it is given. Whether
 * the node carries a link decides its colour, its tooltip, its double click and whether it can
 * have a handle for linking. Presses go to the caller, which also supplies the selection.
 */
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../../frame/app/index.ts';
import { InlineMarkdown } from '../../../text/markdown/index.ts';
import { type Box, cardName, relationColor, relationSentence, type SceneNode } from '../../relations/index.ts';
import { ownColor } from '../card/CardFace.tsx';
import type { Linking } from './use-linking.ts';
import type { NodeState } from './use-scene.ts';

interface RelationCardNodeProps {
  node: SceneNode;
  box: Box;
  selected: boolean;
  state?: NodeState;
  onPress: (node: SceneNode) => void;
  /**
   * Gives the props for the handle of a card; without it, no handle is drawn.
   */
  handle?: Linking['handle'];
}

/**
 * Names no card: the inspector has to learn of it elsewhere. On a double click, `onPress` has
 * already run for both clicks.
 */
export const showInInspector = (): void =>
  useAppStore.getState().patch({ mode: 'reading', screen: 'set', inspectorOpen: true, inspectorTab: 'card' });

/** A card by its name, or a relation card between the two that it joins. */
export function RelationCardNode({ node, box, selected, state, onPress, handle }: RelationCardNodeProps) {
  // Read without subscribing, so a store change alone doesn't render this again. A vault must be
  // open by now.
  const vault = useAppStore.getState().vault!;
  const { link, ghost } = node;
  const card = vault.known.card(node.card);
  const name = cardName(card);
  const color = link ? { '--own': relationColor(vault.known, node.card) } : ownColor(card?.color);
  // A link takes precedence over `ghost` here, though the class names can show both.
  const hint = link
    ? relationSentence(vault.known, link.owner, link)
    : ghost
      ? tx('{name}（不在这张脑图里）', { name })
      : name;
  return (
    <div
      className={['relation-node', link && 'describes', ghost && 'ghost', state].filter(Boolean).join(' ')}
      data-card={node.card}
      style={{ ...color, left: box.x, top: box.y, width: box.w, height: box.h }}
    >
      <button
        type="button"
        aria-pressed={selected}
        title={hint}
        onClick={() => onPress(node)}
        onDoubleClick={link ? undefined : showInInspector}
      >
        <span className="relation-name">
          {card?.title?.includes('$') ? <InlineMarkdown text={card.title} webImages /> : name}
          {link?.st && ` · ${link.st}`}
        </span>
      </button>
      {!link && handle && (
        <span className="link-handle" title={tx('拖到另一张卡片上，连成关系')} {...handle(node.card)} />
      )}
    </div>
  );
}
