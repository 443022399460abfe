/*
 * Adds the voice tools to the page's shared registries while the module loads, so importing it is
 * enough and it exports nothing.
 */
import { tx } from '@lumivane/core/i18n';
import { dialogs, editorTabs, headParts, keyOwners, overlays, planCards, trackMenu } from '../places/index.ts';
import { openMusicDialog } from '../state/index.ts';
import { AlignDialog } from './AlignDialog.tsx';
import { AudioPitchEditor } from './AudioPitchEditor.tsx';
import { ConversionDialog } from './ConversionDialog.tsx';
import { takeBlobKey } from './keys.ts';
import { PitchDialog } from './PitchDialog.tsx';
import { TuneDialog } from './TuneDialog.tsx';
import { VocalSynthCard } from './VocalSynthCard.tsx';
import { ConsentPopover, VoiceMark } from './VoiceMark.tsx';

// The label is a function, so the text is looked up when it is asked for and not at load time.
editorTabs.add({ id: 'audio', order: 20, label: () => tx('修音'), component: AudioPitchEditor });
// takeBlobKey gives false for keys it has no use for.
keyOwners.add({ id: 'blobs', area: 'blobs', take: takeBlobKey });
dialogs.add({ id: 'pitch', component: PitchDialog });
dialogs.add({ id: 'align', component: AlignDialog });
dialogs.add({ id: 'tune', component: TuneDialog });
dialogs.add({ id: 'convert', component: ConversionDialog });
overlays.add({ id: 'voice-consent', component: ConsentPopover });
headParts.add({ id: 'voice', order: -3, component: VoiceMark });
planCards.add({ id: 'vocal-synth', component: VocalSynthCard });
trackMenu.add({
  id: 'convert',
  order: 20,
  // Runs per track: an instrument track gets no entry. The kind passed on equals the id under
  // which ConversionDialog is added above.
  items: (_, { id, kind }) =>
    kind === 'instrument'
      ? []
      : [{ id: 'convert', label: tx('换声…'), run: () => openMusicDialog({ kind: 'convert', trackId: id }) }],
});
