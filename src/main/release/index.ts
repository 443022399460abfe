import { readFileSync } from 'node:fs';

interface Release {
  version: string;
  /** The product's site, whose folder `download` holds the manifest and the installers. */
  homepage?: string;
}

export const { version, homepage } = JSON.parse(
  readFileSync(new URL('../../../package.json', import.meta.url), 'utf8'),
) as Release;
