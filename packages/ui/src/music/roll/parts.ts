/*
 * Registers the piano roll, when imported, as an editor tab and as an owner of keys.
 */
import { tx } from '@lumivane/core/i18n';
import { editorTabs, keyOwners } from '../places/index.ts';
import { handleRollKey } from './keys.ts';
import { PianoRoll } from './PianoRoll.tsx';

editorTabs.add({ id: 'roll', label: () => tx('钢琴卷帘'), component: PianoRoll });
keyOwners.add({ id: 'roll', area: 'roll', order: 20, take: (event) => handleRollKey(event) });
