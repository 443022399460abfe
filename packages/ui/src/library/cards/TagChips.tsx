/*
 * Shows a card's tags with a button to remove each, and a field that turns typed text into new
 * ones. Enter, a comma or leaving the field adds the text. Changes go out as functions of the
 * latest list, because `tags` may lag behind it.
 */
import { tx } from '@lumivane/core/i18n';
import { X } from 'lucide-react';
import { useRef } from 'react';
import { useSaveOnLeaving } from '../../frame/app/index.ts';
import { isComposing, isWindowLeft } from '../../kit/controls/index.ts';

interface TagChipsProps {
  tags: readonly string[];
  /** Told how to change them: earlier changes may still be on their way. */
  onChange: (change: (tags: string[]) => string[]) => void;
}

/** A card's tags, and the field that adds more. */
export function TagChips({ tags, onChange }: TagChipsProps) {
  const field = useRef<HTMLInputElement>(null);
  const add = () => {
    if (!field.current) return;
    // The second trim is for a space after the sign: " # math " becomes "math". Only one leading #
    // is taken off.
    const tag = field.current.value.trim().replace(/^#/, '').trim();
    // Emptied before the change is passed on, so a blur right after Enter finds nothing to add
    // again.
    field.current.value = '';
    // Checked against the tags that show, then against the latest ones, so a tag added twice in
    // quick succession stays single.
    if (tag !== '' && !tags.includes(tag)) onChange((now) => (now.includes(tag) ? now : [...now, tag]));
  };
  const remove = (tag: string | undefined) => onChange((now) => now.filter((other) => other !== tag));
  const typed = useSaveOnLeaving(add);

  return (
    <div className="tag-chips">
      {tags.map((tag) => (
        <span key={tag} className="tag-chip">
          #{tag}
          <button
            type="button"
            className="tag-remove"
            aria-label={tx('移除标签 {tag}', { tag })}
            onClick={() => remove(tag)}
          >
            <X size={11} aria-hidden />
          </button>
        </span>
      ))}
      <input
        ref={field}
        placeholder={tags.length > 0 ? '' : tx('加标签')}
        aria-label={tx('加标签')}
        autoComplete="off"
        onInput={typed}
        onBlur={(event) => isWindowLeft(event) || add()}
        onKeyDown={(event) => {
          // While an input method is composing, Enter and Backspace belong to it.
          if (isComposing(event)) return;
          if (event.key === 'Enter' || event.key === ',') {
            // Keeps the comma itself out of the emptied field.
            event.preventDefault();
            add();
          } else if (event.key === 'Backspace' && event.currentTarget.value === '' && tags.length > 0) {
            remove(tags.at(-1));
          }
        }}
      />
    </div>
  );
}
