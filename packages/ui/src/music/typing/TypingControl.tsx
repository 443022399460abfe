/*
 * Renders the switch for music typing in the transport and, while typing is on, the key map with
 * the current velocity. Both follow the recording settings, and a click goes through setTyping,
 * which also releases held notes when typing ends.
 */
import './typing.css';
import { tx } from '@lumivane/core/i18n';
import { KeyboardMusic } from 'lucide-react';
import { IconButton } from '../../kit/controls/index.ts';
import { bindingOf, formatShortcut } from '../../kit/shortcuts/index.ts';
import { useMissingCapability } from '../session/index.ts';
import { useRecording } from '../state/index.ts';
import { TypingKeyMap } from './TypingKeyMap.tsx';
import { setTyping } from './typing.ts';

/** Switches music typing, and shows its keys while it is on. */
export function TypingControl() {
  const { typing, octave, velocity } = useRecording((recording) => recording.settings);
  const missing = useMissingCapability('typing');
  // The setting may still be true when the capability is missing; the button then shows as off and
  // disabled, with the reason as its label.
  const on = typing && missing === null;
  return (
    <span className="mu-typing">
      <IconButton
        label={missing ?? `${tx('音乐打字')} (${formatShortcut(bindingOf('music.typing'))})`}
        className={on ? 'mu-typing-on' : undefined}
        pressed={on}
        disabled={missing !== null}
        onClick={(event) => {
          setTyping(!typing);
          // A focused button would be pressed again by Space or Enter.
          event.currentTarget.blur();
        }}
      >
        <KeyboardMusic size={16} aria-hidden />
      </IconButton>
      {on && (
        <div className="mu-typing-map">
          <TypingKeyMap octave={octave} />
          <p>
            {tx('力度 {n}（{down} 减小，{up} 加大）', {
              n: Math.round(velocity * 127),
              down: formatShortcut(bindingOf('music.typing.velDown')),
              up: formatShortcut(bindingOf('music.typing.velUp')),
            })}
          </p>
        </div>
      )}
    </span>
  );
}
