/*
 * Shows one shortcut with its keys and lets the user press new ones. A click on the chip starts
 * listening, and the next complete combination goes to onChoose; the row itself stores nothing.
 * The parent decides whether the keys are accepted and hands back a fault if not.
 */
import { tx } from '@lumivane/core/i18n';
import { RotateCcw, X } from 'lucide-react';
import { type KeyboardEvent, useState } from 'react';
import { IconButton, isComposing, Row } from '../../kit/controls/index.ts';
import {
  bindingOf,
  comboOf,
  defaultBinding,
  formatShortcut,
  placeOf,
  type ShortcutEntry,
} from '../../kit/shortcuts/index.ts';

interface ShortcutRowProps {
  entry: ShortcutEntry;
  /** Why the last keys were refused. */
  fault: string | null;
  /** Called with the new keys, an empty text for none, or null for the default. */
  onChoose: (binding: string | null) => void;
}

/** A shortcut and its keys; pressed, it takes the next keys as the new ones. */
export function ShortcutRow({ entry, fault, onChoose }: ShortcutRowProps) {
  // Ends with a second click, a loss of focus or a finished combination.
  const [listening, setListening] = useState(false);
  // A plain read without a subscription: the row shows new keys because ShortcutsSection
  // subscribes to ownBindings and renders its rows again.
  const binding = bindingOf(entry.id);
  const label = entry.label();
  const keys = formatShortcut(binding) || tx('未设置');

  const onKeyDown = (event: KeyboardEvent) => {
    // Keys pass untouched while the row is not listening, so Enter can still press the chip, and
    // while an input method is composing text.
    if (!listening || isComposing(event)) return;
    // Tab leaves, as everywhere.
    if (event.key === 'Tab' && !event.ctrlKey && !event.metaKey && !event.altKey) return;
    // Otherwise Enter would also click the chip, and handlers further up would act on the keys
    // being recorded.
    event.preventDefault();
    event.stopPropagation();
    const pressed = comboOf(entry.scope === 'typing' ? placeOf(event.nativeEvent) : event.nativeEvent);
    // An empty combination is not an answer yet, so the row goes on listening.
    if (pressed === '') return;
    setListening(false);
    // Escape alone cancels and leaves the old keys, so it cannot be chosen here as a shortcut.
    if (pressed !== 'Escape') onChoose(pressed);
  };

  return (
    <Row
      label={label}
      note={
        fault && (
          <span className="shortcut-fault" role="alert">
            {fault}
          </span>
        )
      }
    >
      <div className="shortcut-keys">
        {binding !== defaultBinding(entry.id) && (
          <IconButton label={tx('恢复默认')} onClick={() => onChoose(null)}>
            <RotateCcw size={14} aria-hidden />
          </IconButton>
        )}
        {binding !== '' && (
          <IconButton className="shortcut-remove" label={tx('去掉快捷键')} onClick={() => onChoose('')}>
            <X size={14} aria-hidden />
          </IconButton>
        )}
        <button
          type="button"
          className={listening ? 'shortcut-chip on' : 'shortcut-chip'}
          aria-label={listening ? undefined : tx('{label}：{keys}，按下可更改', { label, keys })}
          onClick={() => setListening(!listening)}
          onKeyDown={onKeyDown}
          onBlur={() => setListening(false)}
        >
          {listening ? tx('按下新的快捷键') : keys}
        </button>
      </div>
    </Row>
  );
}
