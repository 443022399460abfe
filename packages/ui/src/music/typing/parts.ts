/*
 * Plugs music typing into the app when it is imported: keys, buttons and the release of held
 * notes.
 */
import { keyOwners, rollTools, transportParts } from '../places/index.ts';
import { StepInputButton } from './StepInputButton.tsx';
import { TypingControl } from './TypingControl.tsx';
import { followHeldNotes, toggleTypingKey, typingKeyDown, typingKeyUp } from './typing.ts';

keyOwners.add({
  id: 'typing',
  order: -1,
  // The switch goes first, as typingKeyDown takes plain letters while typing is on.
  take: (event) => toggleTypingKey(event) || typingKeyDown(event),
  takeUp: typingKeyUp,
});
transportParts.add({ id: 'typing', order: 90, component: TypingControl });
rollTools.add({ id: 'step', component: StepInputButton });
followHeldNotes();
