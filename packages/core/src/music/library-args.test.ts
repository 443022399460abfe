/*
 * Checks that agents' calls to the instrument library lose the arguments reserved for the user,
 * and that reserved orders throw.
 */
import { expect, it } from 'vitest';
import { cleanLibraryArgs, prepareArgs } from './index.ts';

it('leaves the user’s consents and places out of an agent’s call', () => {
  const given = { pack: 'drums', acceptedTerms: true, allow_unverified: true, localArchive: '/a', path: '/b' };
  const install = (location: string, known?: string[]) =>
    cleanLibraryArgs('tessik_install_asset', { ...given, location }, known);
  // A location stays only if it is in the list of known ones; without a list it is dropped too.
  expect(install('disk')).toEqual({ pack: 'drums' });
  expect(install('disk', ['other'])).toEqual({ pack: 'drums' });
  expect(install('disk', ['disk'])).toEqual({ pack: 'drums', location: 'disk' });
  const asked = prepareArgs('tessik_library', { op: 'install', pack: 'drums', accepted_terms: 1 }, { dir: '/song' });
  expect(asked).toEqual({ op: 'install', pack: 'drums' });
});

// 'subscribe' is refused by a check of its own, as `USER_ONLY_COMMANDS` doesn't hold it.
it.each(['confirmRequest', 'remove', 'migrate', 'ingest', 'mount', 'clean', 'subscribe'])(
  'lets no agent give the order %s',
  (op) => expect(() => prepareArgs('tessik_library', { op }, { dir: '/song' })).toThrow(`needs_user: ${op}`),
);
