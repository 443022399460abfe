import { preference } from '../../kit/preferences/index.ts';

const choice = <T extends string>(name: string, first: T, ...others: T[]) =>
  preference<T>(name, first, (stored) => [first, ...others].find((value) => value === stored));

/** Whether the readers' toolbars always show, hide until the pointer comes near, or never show. */
export const readBar = choice<'always' | 'auto' | 'never'>('read-bar', 'always', 'auto', 'never');

/** Whether e-books scroll on or turn page by page. */
export const epubTurning = choice<'scroll' | 'paged'>('epub-turning', 'scroll', 'paged');
