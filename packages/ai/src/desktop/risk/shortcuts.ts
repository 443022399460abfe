/*
 * Sorts key chords by what they may do: type, paste, open developer tools, run something, move the
 * focus, send or throw away. Most checks first split the modifiers into command keys and the
 * others. safeShortcut is the base that ideRunKey and mayMoveFocus negate, and appSendChord adds
 * what depends on the program and the focus.
 */
import { NAMED_CHARACTERS } from '../chords.ts';
import type { DesktopElement, KeyCombo } from '../types.ts';
import { isTextInput } from './elements.ts';
import { isMailApp, isTrashOnDeleteApp } from './families.ts';

const COMMANDS = ['cmd', 'ctrl', 'meta'];
const NAVIGATION = ['left', 'right', 'up', 'down', 'home', 'end', 'pageup', 'pagedown'];

export const commandsOf = ({ mods }: KeyCombo): string[] => mods.filter((mod) => COMMANDS.includes(mod));
/**
 * filter makes a new array, so the sort leaves the chord's own modifiers in their order.
 */
const othersOf = ({ mods }: KeyCombo) =>
  mods
    .filter((mod) => !COMMANDS.includes(mod))
    .sort()
    .join('+');

export const isDeleteKey = ({ key }: KeyCombo): boolean => key === 'delete' || key === 'forwarddelete';
export const isCtrlD = ({ combo }: KeyCombo): boolean => combo === 'ctrl+d';

export const isCharacterKey = (chord: KeyCombo): boolean =>
  commandsOf(chord).length === 0 && (chord.key.length === 1 || chord.key in NAMED_CHARACTERS);

export const isPasteChord = (chord: KeyCombo): boolean =>
  (chord.key === 'v' && commandsOf(chord).length > 0) || (chord.key === 'insert' && chord.mods.includes('shift'));

const isFunctionKey = ({ key }: KeyCombo) => /^f(?:[1-9]|1\d|2[0-4])$/.test(key);

const isModifierKey = ({ key }: KeyCombo) =>
  /^(?:l|r|left|right)?(?:cmd|command|meta|super|win|windows|ctrl|control|alt|option|opt|shift)(?:left|right)?$/.test(
    key,
  );

/** Types a special character with Option. */
const isAltTyping = (chord: KeyCombo) =>
  chord.mods.includes('alt') && chord.mods.every((mod) => mod === 'alt' || mod === 'shift') && isCharacterKey(chord);

/**
 * Here too map copies the modifiers before the sort. F12 counts with any modifiers, the letters
 * only with exactly Alt+Cmd or Ctrl+Shift.
 */
export function isDevtoolsChord(chord: KeyCombo): boolean {
  const mods = chord.mods
    .map((mod) => (mod === 'meta' ? 'cmd' : mod))
    .sort()
    .join('+');
  return chord.key === 'f12' || ('jick'.includes(chord.key) && ['alt+cmd', 'ctrl+shift'].includes(mods));
}

/** Keys that can't commit anything: moving, selecting, copying, undoing. */
export function safeShortcut(chord: KeyCombo, isIde: boolean): boolean {
  const { key, mods } = chord;
  const [commands, others] = [commandsOf(chord), othersOf(chord)];
  // Must come before the NAVIGATION test, which would accept these keys with any modifier,
  // Ctrl+PageDown included.
  if (key === 'pageup' || key === 'pagedown') return mods.every((mod) => mod === 'shift');
  if (NAVIGATION.includes(key) || isDeleteKey(chord)) return true;
  // Shift+Insert pastes and Ctrl+Insert copies; Insert alone is not accepted.
  if (key === 'insert') return commands.length === 0 ? others === 'shift' : commands.length === 1 && !others;
  if (commands.length > 1) return false;
  // A bare letter gives false here, so callers ask only about chords with modifiers.
  if (commands.length === 0) return others === 'shift' && isCharacterKey(chord);
  if (others) return (others === 'shift' && /^[zv]$/.test(key)) || (others === 'alt+shift' && key === 'v');
  return /^[acxvzy]$/.test(key) || (!isIde && /^[biu]$/.test(key));
}

/**
 * Cmd+Shift+B counts because Shift is allowed only with Z or V; a plain "l" has no modifiers and
 * doesn't.
 */
export const ideRunKey = (chord: KeyCombo): boolean =>
  isFunctionKey(chord) || isModifierKey(chord) || (chord.mods.length > 0 && !safeShortcut(chord, true));

export const mayMoveFocus = (chord: KeyCombo, isIde: boolean, typesWithOption: boolean): boolean =>
  !(typesWithOption && isAltTyping(chord)) &&
  (isFunctionKey(chord) || (isIde && isModifierKey(chord)) || (chord.mods.length > 0 && !safeShortcut(chord, isIde)));

/** Shortcuts with which a program itself sends or throws away. */
export function appSendChord(
  chord: KeyCombo,
  app: string,
  bundle: string | undefined,
  focus: { els: DesktopElement[]; known: boolean },
): boolean {
  // Only the modifiers are sorted and the key stays last, so shift and meta with D become
  // "cmd+shift+d".
  const combo = [...chord.mods.map((mod) => (mod === 'meta' ? 'cmd' : mod))].sort().concat(chord.key).join('+');
  const isOutlook = /outlook/i.test(`${app} ${bundle ?? ''}`);
  if (combo === 'cmd+shift+d' && isMailApp(app, bundle)) return true;
  if (combo === 'alt+s' && isOutlook) return true;
  const deletes = (isDeleteKey(chord) && chord.mods.length === 0) || isCtrlD(chord);
  const throwsAway = isTrashOnDeleteApp(app, bundle) || (isOutlook && isCtrlD(chord));
  // An unknown or empty focus is not writing, so Delete is then judged to throw away. The length
  // test is needed because every() is true for an empty list.
  const isWriting = focus.known && focus.els.length > 0 && focus.els.every(isTextInput);
  return deletes && throwsAway && !isWriting;
}
