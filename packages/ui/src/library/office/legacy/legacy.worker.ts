/*
 * Runs on a worker thread: `format` picks the Word or slides reader for the bytes.
 */
import { answerWith } from '../worker-calls.ts';
import type { LegacyRequest } from './ask.ts';
import { readLegacySlides } from './slides.ts';
import { readLegacyWord } from './word.ts';

answerWith(({ format, bytes }: LegacyRequest) => (format === 'word' ? readLegacyWord : readLegacySlides)(bytes));
