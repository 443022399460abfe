/*
 * Draws one card of the map, either whole with its editors and buttons or, when it is given a
 * height, as a name cut to the lines that fit. Layout values come in as props, while the card's
 * content, selection and filters are read from the app store. The outer element is handed to the
 * scene, which moves it, and the inner box to the heights, from which the next arrangement is
 * made. Title edits end in the store's `editing`, text edits in a store of their own.
 */
import { type Card, cardKey, cardPath } from '@lumivane/core/formats';
import { baseName, Passage, parentOf } from '@lumivane/core/library';
import { readableText } from '@lumivane/core/text';
import { memo, useCallback, useLayoutEffect, useRef } from 'react';
import { useAppStore, useMayDo } from '../../../frame/app/index.ts';
import { CARD_COLORS } from '../../../kit/appearance/index.ts';
import { saveCardTitle, titlePassage } from '../../cards/index.ts';
import { CardFace, ownColor } from '../card/CardFace.tsx';
import { useEditedText } from '../card/edited-text.ts';
import { NodeTitleEditor } from '../card/NodeTitleEditor.tsx';
import type { LiveHeights } from '../scene/live-heights.ts';
import type { MapScene } from '../scene/scene.ts';
import { CardGrip } from './CardGrip.tsx';
import { FoldButton } from './FoldButton.tsx';
import { SourceButton } from './SourceButton.tsx';

export interface MapCardProps {
  map: string;
  id: string;
  card: string;
  width: number;
  /** The box's height in the layout; counts only where the card is drawn small. */
  height?: number;
  /** The height that the user gave the card. */
  fixed?: number;
  depth: number;
  root: boolean;
  /** The number of its children. */
  below: number;
  collapsed: boolean;
  /**
   * How many cards are folded away below it, as shown on the fold button.
   */
  hidden: number;
  scene: MapScene;
  heights: LiveHeights;
}

/** A card's box on the canvas. Its place comes from the scene. */
export const MapCard = memo(function MapCard(props: MapCardProps) {
  const { id, card: key, width, height, fixed, depth, collapsed, below, scene } = props;
  const card = useAppStore((app) => app.vault?.card(key));
  // The answer is a boolean, so selecting other cards does not draw this one again.
  const selected = useAppStore((app) => app.node === id || app.multi.includes(id));
  const faded = useAppStore((app) => isFiltered(card, app.tagFilter, app.colorFilter));
  const attach = useCallback(
    (element: HTMLElement | null) => {
      // The callback stays the same between renders; otherwise the element would be taken off the
      // scene and put back each time.
      scene.attach(id, element);
      return () => scene.attach(id, null);
    },
    [scene, id],
  );
  // The style names no transform: the scene writes that on the element itself, and React leaves
  // properties alone that it was not given.
  return (
    // biome-ignore lint/a11y/useFocusableInteractive: the focus stays on the tree, which names its active card
    <div
      ref={attach}
      id={`map-node-${id}`}
      className={`map-node${selected ? ' selected' : ''}${faded ? ' faded' : ''}`}
      data-node={id}
      style={{ ...ownColor(card?.color), width, height }}
      role="treeitem"
      aria-level={depth + 1}
      aria-description={CARD_COLORS.find(({ name }) => name === card?.color)?.label()}
      aria-selected={selected}
      aria-expanded={below > 0 ? !collapsed : undefined}
    >
      {height === undefined ? (
        <WholeCard {...props} card={card} path={cardFile(key)} fixed={fixed} />
      ) : (
        <CardName card={card} height={height} />
      )}
    </div>
  );
});

/**
 * Made from the key rather than the card, since the path is also needed to tell that a card is
 * missing because its file cannot be read.
 */
const cardFile = (key: string) => cardPath({ set: parentOf(key), id: baseName(key) });

/**
 * Both filters must be met; a null tag and an empty list of colors ask for nothing. A missing card
 * fades as soon as a tag is asked for.
 */
const isFiltered = (card: Card | undefined, tag: string | null, colors: readonly string[]): boolean =>
  (tag !== null && !card?.tags.includes(tag)) || (colors.length > 0 && !colors.includes(card?.color ?? ''));

const NAME_LINE = 30;
/**
 * Characters taken before the text is cleaned. The cut may fall within a picture's address or a
 * formula, so the patterns below also match those without their end.
 */
const LONGEST = 240;

/** A text as it reads, without pictures; a formula too small to be set is left out, unless it is plain letters. */
const plain = (text = ''): string =>
  readableText(text.slice(0, LONGEST))
    .replace(/!\[[^[\]]*\]\([^()]*\)?/g, '')
    .replace(/\$\$?([^$]+)(?:\$\$?|$)/g, (whole, formula) => {
      // A backslash or brace means the formula needs setting: $\frac{1}{2}$ becomes …, while $x+1$
      // becomes x+1. Without a closing sign the text stays as it is, as in "costs $5".
      if (/[\\{]/.test(formula)) return '…';
      return whole.endsWith('$') ? formula : whole;
    });

/** A card seen from afar: what it is about, in letters that can still be read. */
function CardName({ card, height }: { card: Card | undefined; height: number }) {
  // A height of 100 leaves 92 and so 3 lines; a very low box still gets one. With a single line
  // the title stands alone, and the excerpt or note steps in only if there is none.
  const lines = Math.max(1, Math.floor((height - 8) / NAME_LINE));
  return (
    <div className="map-name" style={{ WebkitLineClamp: lines }}>
      <strong>{plain(card?.title)}</strong> {lines > 1 || !card?.title ? plain(card?.excerpt || card?.note) : ''}
    </div>
  );
}

/**
 * Here `card` is the card itself, not its key as in MapCardProps; it is undefined when the vault
 * has none.
 */
function WholeCard(props: Omit<MapCardProps, 'card'> & { card: Card | undefined; path: string }) {
  const { path, map, id, card, width, fixed, root, below, collapsed, hidden, heights } = props;
  const unreadable = useAppStore((app) => app.vault?.unreadable.has(path));
  const mayWrite = useMayDo('operate');
  // A double click sets `editing` without asking for permission, so that is checked here.
  const titled = useAppStore((app) => app.editing === id) && mayWrite;
  const busy = useAppStore((app) => card !== undefined && app.ocrPending.includes(`${card.set}/${card.id}`));
  const only = useAppStore((app) => app.node === id && app.multi.length === 0);
  const text = useEditedText((edited) => (edited.node === id ? edited.text : null));
  const box = useRef<HTMLDivElement>(null);

  // Runs again at each keystroke, as `text` changes. Forgetting is left to the effect below, with
  // fewer dependencies, so that the box stays watched meanwhile.
  useLayoutEffect(() => {
    if (box.current) heights.watch(box.current, { node: id, card, width, root, passing: titled || text !== null });
  }, [heights, id, card, width, root, titled, text]);
  useLayoutEffect(() => {
    // Held for the cleanup, when the ref may already be empty.
    const element = box.current;
    return () => {
      if (element) heights.forget(element, id);
    };
  }, [heights, id]);

  /** The map's keys go on from here, unless the user has gone elsewhere. */
  const giveFocusBack = () => {
    if (box.current?.contains(document.activeElement))
      box.current.closest<HTMLElement>('.map-stage')?.focus({ preventScroll: true });
  };
  // The saves of one title edit share a passage, both those at a rest and the last one; endTitle
  // puts a new one in place for the next edit.
  const passage = useRef(titlePassage(id));
  const saveTitle = (title: string) => {
    if (card && title !== (card.title ?? '')) saveCardTitle(cardKey(card), title, passage.current);
  };
  const endTitle = (title: string | null) => {
    if (title !== null) saveTitle(title);
    passage.current = new Passage();
    // Must come before `editing` is cleared: once the editor is gone, the focus is no longer
    // within the box and would not be handed to the stage.
    giveFocusBack();
    const { editing, patch } = useAppStore.getState();
    // Another card may have been opened for editing meanwhile; that one stays open.
    if (editing === id) patch({ editing: null });
  };
  return (
    <>
      <div ref={box} className={fixed ? 'map-box scrolls' : 'map-box'} style={{ height: fixed }}>
        <CardFace
          card={card}
          unreadable={unreadable ? path : undefined}
          root={root}
          busy={busy}
          corner={card?.source ? <SourceButton card={card} /> : undefined}
          titleEditor={
            titled ? (
              <NodeTitleEditor
                card={card ? cardKey(card) : ''}
                initial={card?.title ?? ''}
                onDone={endTitle}
                onRest={saveTitle}
              />
            ) : undefined
          }
          editing={text}
          onEdit={(next) => useEditedText.setState({ node: id, text: next })}
          onEdited={() => {
            const edited = useEditedText.getState();
            // Clears the text only if it is still the one this render was given; anything typed
            // since, here or in another card, would be lost otherwise.
            if (edited.node !== id || edited.text !== text) return;
            giveFocusBack();
            useEditedText.setState({ node: null, text: null });
          }}
        />
      </div>
      {below > 0 && <FoldButton map={map} id={id} collapsed={collapsed} hidden={hidden} />}
      {only && card && <CardGrip map={map} id={id} box={box} />}
    </>
  );
}
