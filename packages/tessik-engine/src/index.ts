/*
 * Puts the whole engine together: hands the maker of the document and the makers of all other
 * parts to `engineOf`, and exports the function that a host calls with its options and ports.
 */
import { makeAnalysis } from './analysis/index.ts';
import { makeDelivery } from './delivery/index.ts';
import { makeDocument } from './document/index.ts';
import { engineOf, type MakePart } from './engine/index.ts';
import { makeInterchange } from './interchange/index.ts';
import { makeKeyboard } from './keyboard/index.ts';
import { makeLibrary } from './library/index.ts';
import { makeRecording } from './recording/index.ts';
import { makeReferences } from './references/index.ts';
import { makeSeparation } from './separation/index.ts';
import { makeSinging } from './singer/index.ts';
import { makeSound } from './sound/index.ts';
import { makeStages } from './stages/index.ts';
import { makeStream } from './stream/index.ts';
import { makeVoices } from './voices/index.ts';
import { makeWaveforms } from './waveforms/index.ts';

export type { CreateEngine, Engine, EnginePorts } from './engine/index.ts';

/** Every part beside the document, in the order in which they start. */
const parts: MakePart[] = [
  makeSound,
  makeSinging,
  makeWaveforms,
  makeDelivery,
  makeLibrary,
  makeKeyboard,
  makeRecording,
  makeInterchange,
  makeReferences,
  makeAnalysis,
  makeSeparation,
  makeVoices,
  makeStream,
  makeStages,
];

/**
 * Makes no part yet; each call of `createEngine` makes a set of its own. Shutdown goes through the
 * list backwards, so recording closes before sound.
 */
export const createEngine = engineOf(makeDocument, parts);
