import type { SourceEntry } from '@lumivane/core/library';

/** Endings that only this application writes tell a person nothing. */
const OWN = /\.(?:weblink|inkbook|inkcanvas)$/i;

export const sourceName = ({ name }: Pick<SourceEntry, 'name'>): string => name.replace(OWN, '');
