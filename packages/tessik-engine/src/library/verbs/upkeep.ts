import { Refused } from '../refused.ts';
import type { Host, Verbs } from './host.ts';

const unsupported = (verb: string) => () => {
  throw new Refused('unsupported', verb);
};

export const upkeepVerbs = (host: Host): Verbs => ({
  requests: () => ({ requests: [] }),
  catalog: async () => ({
    serial: 0,
    version: '',
    source: 'none',
    packs: (await host.packs.all()).length,
    updateUrl: null,
    officialKeys: 0,
    trustedKeys: 0,
  }),
  ...Object.fromEntries(
    'confirmRequest rejectRequest remove verify clean updateCatalog installMissing forgetFingerprint restoreFingerprint'
      .split(' ')
      .map((verb) => [verb, unsupported(verb)]),
  ),
});
