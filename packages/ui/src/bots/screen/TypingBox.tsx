import type { BotId, InputEvent } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { ClipboardPaste } from 'lucide-react';
import { useRef } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { IconButton, isComposing } from '../../kit/controls/index.ts';
import { sendInput } from '../store/index.ts';

/** Something to delete, so that a Backspace in the empty box is noticed. */
const SENTINEL = '\u200b';

const press = (key: string): InputEvent[] => [
  { t: 'key', kind: 'down', key, code: key },
  { t: 'key', kind: 'up', key, code: key },
];

/** What typing in the box means for the screen. */
function typedEvents(value: string): InputEvent[] {
  if (value === SENTINEL) return [];
  const text = value.replaceAll(SENTINEL, '');
  return [...(value.startsWith(SENTINEL) ? [] : press('Backspace')), ...(text ? [{ t: 'text' as const, text }] : [])];
}

const MAX_TEXT = 10_000;

/** The screen takes no longer texts, which would vanish without a word. */
export function typeOnScreen(botId: BotId, ...events: InputEvent[]): void {
  if (events.some((event) => event.t === 'text' && event.text.length > MAX_TEXT))
    useAppStore.getState().showToast(tx('一次最多粘贴 {n} 个字', { n: MAX_TEXT }));
  else if (events.length > 0) sendInput(botId, ...events);
}

/** Types on a screen that is held here: for keyboards on glass, and for input methods that need a box. */
export function TypingBox({ botId }: { botId: BotId }) {
  const box = useRef<HTMLInputElement>(null);
  const send = () => {
    const { current } = box;
    if (!current) return;
    const events = typedEvents(current.value);
    typeOnScreen(botId, ...events);
    current.value = SENTINEL;
  };
  const paste = () =>
    navigator.clipboard.readText().then(
      (text) => text && typeOnScreen(botId, { t: 'text', text }),
      () => {},
    );
  return (
    <div className="screen-typing">
      <input
        ref={box}
        className="text-input"
        placeholder={tx('打字')}
        aria-label={tx('打字')}
        autoCapitalize="off"
        autoCorrect="off"
        autoComplete="off"
        spellCheck={false}
        enterKeyHint="send"
        onFocus={({ currentTarget }) => (currentTarget.value = SENTINEL)}
        onBlur={({ currentTarget }) => (currentTarget.value = '')}
        onInput={({ nativeEvent }) => !(nativeEvent as globalThis.InputEvent).isComposing && send()}
        onCompositionEnd={send}
        onKeyDown={(event) => {
          event.stopPropagation();
          if (event.key !== 'Enter' || isComposing(event)) return;
          event.preventDefault();
          sendInput(botId, ...press('Enter'));
        }}
      />
      {typeof navigator.clipboard?.readText === 'function' && (
        <IconButton label={tx('粘贴')} onClick={() => void paste()}>
          <ClipboardPaste size={16} aria-hidden />
        </IconButton>
      )}
    </div>
  );
}
