/*
 * Draws the typing keys as two rows of a piano, each with the note it plays in the given octave.
 * Held keys light up through usePressedKeys, which the key handlers in typing.ts fill. The two
 * buttons at the end of the lower row write the octave to the record settings, from where it comes
 * back as a prop.
 */
import { tx } from '@lumivane/core/i18n';
import { pitchName, pitchOfTypingKey } from '@lumivane/core/music';
import { bindingOf, formatShortcut, keyName } from '../../kit/shortcuts/index.ts';
import { clamp, setRecordSettings, useRecording } from '../state/index.ts';
import { usePressedKeys } from './typing.ts';

/** As they lie on the keyboard; null is the gap where a piano has no black key. */
const BLACK = ['KeyW', 'KeyE', null, 'KeyT', 'KeyY', 'KeyU', null, 'KeyO', 'KeyP', null, 'Quote'];
const WHITE = ['KeyA', 'KeyS', 'KeyD', 'KeyF', 'KeyG', 'KeyH', 'KeyJ', 'KeyK', 'KeyL', 'Semicolon'];

function Key({ code, octave }: { code: string; octave: number }) {
  // The selector yields a boolean, so presses of other keys don't render this one again.
  const pressed = usePressedKeys(({ codes }) => codes.has(code));
  const pitch = pitchOfTypingKey(code, octave);
  return (
    <span className={pressed ? 'mu-km-key on' : 'mu-km-key'} data-code={code}>
      <b>{keyName({ code, key: '' })}</b>
      <small>{pitch === null ? '' : pitchName(pitch)}</small>
    </span>
  );
}

/** Which key of the computer plays which note. */
export function TypingKeyMap({ octave }: { octave: number }) {
  // Reads the octave at the moment of the click and keeps it from −3 to 3, the same range as the
  // octave keys: at 3, one more step up stays at 3.
  const shift = (by: number) =>
    setRecordSettings({ octave: clamp(useRecording.getState().settings.octave + by, -3, 3) });
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset can't be laid out as rows of keys
    <div className="mu-km" role="group" aria-label={tx('键位')}>
      <div className="mu-km-row black">
        {BLACK.map((code, at) =>
          code ? <Key key={code} code={code} octave={octave} /> : <span key={`gap${at}`} className="mu-km-gap" />,
        )}
      </div>
      <div className="mu-km-row">
        {WHITE.map((code) => (
          <Key key={code} code={code} octave={octave} />
        ))}
        <button type="button" className="mu-km-key" title={tx('降低八度')} onClick={() => shift(-1)}>
          <b>{formatShortcut(bindingOf('music.typing.octaveDown'))}</b>
          <small>−8va</small>
        </button>
        <button type="button" className="mu-km-key" title={tx('升高八度')} onClick={() => shift(1)}>
          <b>{formatShortcut(bindingOf('music.typing.octaveUp'))}</b>
          <small>+8va</small>
        </button>
      </div>
    </div>
  );
}
