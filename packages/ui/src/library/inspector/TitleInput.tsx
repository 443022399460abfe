/*
 * Shows a card's title and edits it in place. `TitleInput` chooses between plain text for those
 * who may not edit, a button that waits for a press, and the field. `TitleField` keeps what is
 * typed apart from the stored title and merges the two when the stored one changes. Its one `save`
 * runs on blur and is also handed to `useSaveTitle`.
 */
import { tx } from '@lumivane/core/i18n';
import { Passage } from '@lumivane/core/library';
import { mergeTexts } from '@lumivane/core/text';
import { useEffect, useRef, useState } from 'react';
import { useAppStore, useMayDo } from '../../frame/app/index.ts';
import { isComposing, isWindowLeft } from '../../kit/controls/index.ts';
import { findFormulas, InlineMarkdown } from '../../text/markdown/index.ts';
import { useSaveTitle } from '../cards/index.ts';

interface TitleInputProps {
  card: string;
  value: string;
  placeholder: string;
  /** All of one `passage` is one step to undo. */
  onSave: (title: string, passage: Passage) => void;
}

/** A title that is edited in its place. One with formulas shows them until it is pressed. */
export function TitleInput({ card, value, placeholder, onSave }: TitleInputProps) {
  const [editing, setEditing] = useState(false);
  const phone = useAppStore((app) => app.platform?.shell === 'mobile');
  const formula = findFormulas(value).length > 0;
  if (!useMayDo('operate'))
    return (
      <p className="insp-name">
        <InlineMarkdown text={value} webImages />
      </p>
    );
  // An empty title goes straight to the field, since a button without text would leave nothing to
  // press.
  if (!editing && value !== '' && (formula || phone)) {
    return (
      <button type="button" className="insp-name" title={tx('点击编辑')} onClick={() => setEditing(true)}>
        {formula ? <InlineMarkdown text={value} webImages /> : value}
      </button>
    );
  }
  return (
    <TitleField
      card={card}
      value={value}
      placeholder={placeholder}
      autoFocus={editing}
      onSave={onSave}
      onEdit={() => setEditing(true)}
      onLeave={() => setEditing(false)}
    />
  );
}

interface TitleFieldProps extends TitleInputProps {
  autoFocus: boolean;
  onEdit: () => void;
  onLeave: () => void;
}

function TitleField({ card, value, placeholder, autoFocus, onSave, onEdit, onLeave }: TitleFieldProps) {
  const [typed, setTyped] = useState(value);
  // The title as last received or saved; the base for merging and for telling whether there is
  // anything to save.
  const stored = useRef(value);
  const passage = useRef(new Passage());
  const latest = useRef({ typed, onSave });
  latest.current = { typed, onSave };

  // With "One more" stored and "One more time" typed, an incoming "Only one more" gives "Only one
  // more time".
  useEffect(() => {
    const before = stored.current;
    stored.current = value;
    setTyped((now) => mergeTexts(before, now, value));
  }, [value]);

  // Made once, so its identity never changes; it reads the typed text and `onSave` through
  // `latest` to avoid stale ones.
  const [save] = useState(() => () => {
    const title = latest.current.typed.trim();
    if (title === stored.current) return;
    // Set before the call, so that a second save of the same text stops at the check above.
    stored.current = title;
    latest.current.onSave(title, passage.current);
  });
  const noteTyped = useSaveTitle(card, save);

  return (
    <textarea
      className="insp-name"
      data-latex=""
      rows={1}
      value={typed}
      placeholder={placeholder}
      aria-label={placeholder}
      // biome-ignore lint/a11y/noAutofocus: the user pressed the title to edit it
      autoFocus={autoFocus}
      onChange={(event) => {
        setTyped(event.target.value);
        // Marks the title as being edited, or a formula arriving in `value` would replace the
        // field with the button.
        onEdit();
        noteTyped();
      }}
      onBlur={(event) => {
        save();
        // Leaving the whole window saves too, but the passage goes on and the field stays.
        if (isWindowLeft(event)) return;
        passage.current = new Passage();
        onLeave();
      }}
      onKeyDown={(event) => {
        // Enter during composition belongs to the input method. Otherwise it only blurs, and the
        // blur saves.
        if (event.key !== 'Enter' || isComposing(event)) return;
        event.preventDefault();
        event.currentTarget.blur();
      }}
    />
  );
}
