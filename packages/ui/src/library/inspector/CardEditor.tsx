/*
 * Lays out the fields of one card, from title and excerpt through merged parts and note to colour,
 * tags and relations. It keeps no draft of the card: values come in with `card`, and changes go
 * out to functions that get the card or its key. Splitting off a merged part also needs a place,
 * so it is offered while the selected map node shows this card. A wish to write a note comes from
 * outside and puts the cursor into the note's field.
 */
import type { EditorView } from '@codemirror/view';
import { type Card, cardKey } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { findNode } from '@lumivane/core/library';
import { ScanText } from 'lucide-react';
import { type CSSProperties, useEffect, useRef } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { changeTags, colorCard, saveCardTitle, splitOffPart, TagChips, textName } from '../cards/index.ts';
import { useRecognition } from '../pdf/index.ts';
import { CardRelations } from '../relations/index.ts';
import { RelatedCards } from '../search/index.ts';
import { CardImage } from './CardImage.tsx';
import { CardPlaces } from './CardPlaces.tsx';
import { CardTextField } from './CardTextField.tsx';
import { ColorRow } from './ColorRow.tsx';
import { noteFocused, useNoteWanted } from './focus-note.ts';
import { MergedPartBox } from './MergedPartBox.tsx';
import { ocrPdfExcerpt } from './read-anew.ts';
import { TitleInput } from './TitleInput.tsx';

/** The node of the open map that is selected and shows this card. */
function selectedNode(card: string): { map: string; node: string } | null {
  // Reads the store once without subscribing, so a component that calls this must arrange its own
  // renders.
  const { vault, map: key, node } = useAppStore.getState();
  const map = key === null ? undefined : vault?.map(key);
  // Null if no map is open, the vault lacks it, no node is selected, the node is not in that map,
  // or it shows another card.
  return key !== null && map && node !== null && findNode(map, node)?.node.card === card ? { map: key, node } : null;
}

/** Everything that a person can change about a card. Each change saves itself and is one step to undo. */
export default function CardEditor({ card }: { card: Card }) {
  const key = cardKey(card);
  // While the card's text is being recognised, a notice shows and the button that would start it
  // again is hidden.
  const reading = useAppStore((app) => app.ocrPending.includes(key));
  // The result is left unused on purpose: subscribing renders this again when another node is
  // selected, and `selectedNode` then gives a fresh answer.
  useAppStore((app) => app.node);
  const at = selectedNode(key);
  const canRead = useRecognition();
  const { title = '', excerpt, image, parts = [], color, tags, kind } = card;
  // An excerpt that is emptied while it is edited keeps its field.
  const hasExcerpt = useRef(false);
  // Goes from false to true and not back while this is mounted. A card of kind `excerpt` without
  // an image gets the field even when its text is empty, so there is somewhere to type.
  hasExcerpt.current ||= Boolean(excerpt) || (kind === 'excerpt' && !image);

  const split = (index: number) => {
    // Without a place the parts get no `onSplit`, so this check mainly tells the type checker that
    // `at` is not null.
    if (at) void splitOffPart(at.map, at.node, card, index);
  };
  return (
    <div className="card-editor" style={color ? ({ '--own': `var(--c-${color})` } as CSSProperties) : undefined}>
      <TitleInput
        card={key}
        value={title}
        placeholder={tx('标题')}
        onSave={(next, passage) => saveCardTitle(key, next, passage)}
      />
      {reading && <div className="insp-busy">{tx('正在识别文字…')}</div>}
      {hasExcerpt.current && (
        <CardTextField card={card} text="excerpt" placeholder={tx('摘录内容')} className="insp-excerpt" />
      )}
      {canRead && !reading && card.source && card.anchor?.type === 'pdf' && (
        <button type="button" className="part-split" onClick={() => void ocrPdfExcerpt(key)}>
          <ScanText size={12} aria-hidden />
          {tx('AI 识别')}
        </button>
      )}
      {image && <CardImage set={card.set} path={image} />}
      {parts.map((_, index) => (
        <MergedPartBox
          key={textName(card, index)}
          card={card}
          index={index}
          onSplit={at ? () => split(index) : undefined}
        />
      ))}
      <NoteField card={card} />
      <ColorRow color={color} onChange={(next) => colorCard(key, next)} />
      <TagChips tags={tags} onChange={(change) => void changeTags(key, change)} />
      <CardPlaces card={card} />
      <CardRelations card={card} />
      <RelatedCards card={key} />
    </div>
  );
}

function NoteField({ card }: { card: Card }) {
  const editor = useRef<EditorView>(null);
  const wanted = useNoteWanted();
  const key = cardKey(card);
  // Runs again when the card's key changes, which gives a request that came too early for its card
  // a second chance.
  useEffect(() => {
    const view = editor.current;
    // Another card may have been selected, and shows in a moment.
    if (!wanted || !view || useAppStore.getState().card !== key) return;
    // Puts the cursor behind the last character, so that typing continues the note: in a note of
    // 12 characters it goes to 12.
    view.dispatch({ selection: { anchor: view.state.doc.length }, scrollIntoView: true });
    view.focus();
    // Reported after the focus has moved. The early return above skips it, so the wrong card does
    // not use up the request.
    noteFocused();
  }, [wanted, key]);
  return (
    <CardTextField
      card={card}
      text="note"
      placeholder={tx('写点自己的想法')}
      className="insp-note"
      editorRef={editor}
    />
  );
}
