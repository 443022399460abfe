/*
 * Turns key presses into actions on the pitch and phoneme layers of a vocal roll, and returns true
 * when it has used the key. The layer toggles come first and work without an editor; Escape and
 * select all follow, and the rest needs selected points. On false nothing has changed, so the
 * caller can offer the key to the notes.
 */
import { isMac, matchShortcut } from '../../../kit/shortcuts/index.ts';
import { rollController } from '../../roll/current.ts';
import { useRecording, useVocalEditor } from '../../state/index.ts';
import { togglePhonemes } from '../phonemes/choice.ts';
import { type PitchCurveEditor, pitchEditor } from './editor.ts';

/** Cents of an arrow key, without and with Shift. */
const FINE = 10;
const COARSE = 100;

/**
 * The first match wins. The octave actions move a point by 100 cents, which is one semitone.
 */
const WITH_POINTS: readonly [id: string, act: (editor: PitchCurveEditor) => unknown][] = [
  ['music.roll.delete', (editor) => editor.deleteSelected()],
  ['music.roll.up', (editor) => editor.nudge(0, FINE)],
  ['music.roll.down', (editor) => editor.nudge(0, -FINE)],
  ['music.roll.octaveUp', (editor) => editor.nudge(0, COARSE)],
  ['music.roll.octaveDown', (editor) => editor.nudge(0, -COARSE)],
  ['music.roll.nudgeLeft', (editor) => editor.nudge(-1, 0)],
  ['music.roll.nudgeRight', (editor) => editor.nudge(1, 0)],
  ['music.roll.prev', (editor) => editor.step(-1)],
  ['music.roll.next', (editor) => editor.step(1)],
];

export function togglePitchLayer(): void {
  // The selection is emptied both ways, so points of a hidden layer do not go on catching keys.
  useVocalEditor.setState(({ pitchOn }) => ({ pitchOn: !pitchOn, pitchSel: new Set() }));
}

/** The keys of the layers over a voice's notes, asked before those of the notes. */
export function pitchKeys(event: KeyboardEvent, command = isMac() ? event.metaKey : event.ctrlKey): boolean {
  if (!rollController()?.isVocal || useRecording.getState().settings.typing) return false;
  if (matchShortcut(event, 'music.roll.pitch')) {
    togglePitchLayer();
    return true;
  }
  if (matchShortcut(event, 'music.roll.phonemes')) {
    togglePhonemes();
    return true;
  }
  const editor = pitchEditor();
  if (!editor) return false;
  const { pitchSel } = useVocalEditor.getState();
  if (event.key === 'Escape') {
    // With nothing to clear, the key is left to others.
    if (pitchSel.size === 0) return false;
    useVocalEditor.setState({ pitchSel: new Set() });
    return true;
  }
  if (matchShortcut(event, 'music.roll.selectAll')) {
    editor.selectAll();
    return true;
  }
  if (pitchSel.size === 0) return false;
  // If no shortcut matches, a Delete key still works below; Shift does not stop it, but the other
  // modifiers do.
  const action = WITH_POINTS.find(([id]) => matchShortcut(event, id))?.[1];
  if (action) action(editor);
  else if (event.key === 'Delete' && !command && !event.ctrlKey && !event.altKey) editor.deleteSelected();
  else return false;
  return true;
}
