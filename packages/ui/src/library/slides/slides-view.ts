import { extOf, type SourceEntry } from '@lumivane/core/library';
import { preference } from '../../kit/preferences/index.ts';

export type SlidesView = 'layout' | 'text';

export const slidesView = preference<SlidesView>('slides-view', 'layout', (stored) =>
  stored === 'text' ? stored : undefined,
);

/** The converter's view in which a deck is shown. An old deck has only its text. */
export const viewOf = ({ name }: SourceEntry): 'layout' | undefined =>
  extOf(name) !== 'ppt' && slidesView.get() === 'layout' ? 'layout' : undefined;
