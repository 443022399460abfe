/*
 * Shows one card of the outline as a section: its title, passages, pictures, note and a button to
 * its source. The section itself stays in the page with its `data-node`, which Outline looks up to
 * scroll to a card, while its contents wait until `useNear` answers true or the title is being
 * edited. Focus or a press selects the line through `selectLine`. Since `outlineLines` builds new
 * line objects on each run, the memo compares card, node, depth and `neighbour`, so that function
 * has to stay the same between renders.
 */
import { cardKey } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { FileSearch } from 'lucide-react';
import { type CSSProperties, memo, useRef, useState } from 'react';
import { useAppStore, useAssetUrl, useMayDo } from '../../../frame/app/index.ts';
import { IconButton } from '../../../kit/controls/index.ts';
import { InlineMarkdown } from '../../../text/markdown/index.ts';
import { type CardText, textName } from '../../cards/index.ts';
import { useNear } from '../../shelf/index.ts';
import { editTitle, selectLine } from './commands.ts';
import { LineText } from './LineText.tsx';
import type { Line } from './lines.ts';
import { TitleField } from './TitleField.tsx';

/**
 * Depths 1 to 3 keep a `data-level` of their own; anything deeper shares level 4, so depths 4 and
 * 9 look alike to the styles.
 */
const DEEPEST_HEADING = 3;
/** Beyond that, lines would run out of width. */
const MOST_INDENT = 6;

interface OutlineLineProps {
  line: Line;
  neighbour: (line: Line, way: 1 | -1) => Line | undefined;
}

/** A card as a piece of text: its title, its excerpts and pictures, and its note. */
export const OutlineLine = memo(
  function OutlineLine({ line, neighbour }: OutlineLineProps) {
    const { card, depth, node } = line;
    const box = useRef<HTMLElement>(null);
    const near = useNear(box);
    const selected = useAppStore((app) => app.node === node.node && app.map === line.map);
    const mayWrite = useMayDo('operate');
    // Map and node must both match the store. Without the right to write, the title stays a button
    // even if the store names this line as edited.
    const titling = useAppStore((app) => app.editing === node.node && app.map === line.map) && mayWrite;
    /** The name of the text that is being edited. */
    const [editing, setEditing] = useState<CardText | null>(null);
    const { title, excerpt, image, parts = [], color, source } = card;
    // The top card and its children both start at the margin: depths 0 and 1 give an indent of 0,
    // depth 4 gives 3, and depth 9 is held at 6.
    const style = {
      '--indent': Math.min(MOST_INDENT, Math.max(0, depth - 1)),
      ...(color && { '--own': `var(--c-${color})` }),
    } as CSSProperties;
    // Builds the field for the excerpt, the note or a passage by its index. Which one is open is
    // kept by `textName`, not by index, so the choice stays with its passage when others before it
    // go. A request to edit closes the field instead when the user may not write.
    const text = (which: CardText, placeholder: string, className: string, offered = false) => (
      <LineText
        card={card}
        text={which}
        placeholder={placeholder}
        className={className}
        offered={offered && mayWrite}
        editing={editing === textName(card, which)}
        onEdit={(next) => setEditing(next === null || !mayWrite ? null : textName(card, next))}
      />
    );
    // Only a card with nothing to show gets the placeholder button, as it would otherwise leave
    // nothing to click for a title. A note of mere spaces counts as nothing.
    const untitled = !title && !excerpt && !image && parts.length === 0 && !card.note.trim();
    return (
      // biome-ignore lint/a11y/noStaticElementInteractions: only follows where the keyboard and pointer are
      <section
        ref={box}
        className={selected ? 'outline-line on' : 'outline-line'}
        data-level={Math.min(depth, DEEPEST_HEADING + 1)}
        data-node={node.node}
        style={style}
        onFocus={() => selectLine(line)}
        onPointerDown={() => selectLine(line)}
      >
        {(near || titling) && (
          <>
            {titling ? (
              <TitleField line={line} neighbour={(way) => neighbour(line, way)} />
            ) : (
              (title || untitled) && (
                <button
                  type="button"
                  className={title ? 'outline-title' : 'outline-title missing'}
                  onClick={() => editTitle(line)}
                >
                  {title ? <InlineMarkdown text={title} webImages /> : tx('空卡片')}
                </button>
              )
            )}
            {excerpt !== undefined && text('excerpt', tx('摘录内容'), 'outline-quote')}
            {image && <Picture set={card.set} path={image} />}
            {parts.map((part, index) => (
              <div key={textName(card, index)}>
                {text(index, tx('摘录内容'), 'outline-quote')}
                {part.image && <Picture set={card.set} path={part.image} />}
              </div>
            ))}
            {text('note', tx('写点自己的想法'), 'outline-note', selected)}
            {source && (
              <IconButton
                className="outline-source"
                label={tx('在原文里查看')}
                onClick={() => useAppStore.getState().jumpTo(cardKey(card))}
              >
                <FileSearch size={15} aria-hidden />
              </IconButton>
            )}
          </>
        )}
      </section>
    );
  },
  ({ line: a, neighbour: before }, { line: b, neighbour: now }) =>
    before === now && a.card === b.card && a.node === b.node && a.depth === b.depth,
);

/**
 * Renders nothing as long as `useAssetUrl` has no address to give.
 */
function Picture({ set, path }: { set: string; path: string }) {
  const url = useAssetUrl(set, path);
  return url && <img className="outline-picture" src={url} alt="" data-src={path} loading="lazy" />;
}
