import type { Context, Song } from './contract.ts';
import type { Refusal } from './refusal.ts';

/** Tells whoever listens to a song what has gone wrong where nobody waits for an answer. */
export function tellRefusal({ lang, ports }: Context, { id }: Pick<Song, 'id'>, { code, texts }: Refusal): void {
  ports.emit({ ev: 'recording', project: id, kind: 'error', data: { code, error: texts[lang()] } });
}
