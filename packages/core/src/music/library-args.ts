import { REFUSALS, TessikError } from './errors.ts';

const listed = (names: string): Set<string> => new Set(names.split(/\s+/));

/** The tools by which agents ask the instrument library. They take no part in the rules for paths. */
export const LIBRARY_TOOL_NAMES: ReadonlySet<string> = new Set(['tessik_library', 'tessik_install_asset']);

/** What only the user may tell the instrument library. */
export const USER_ONLY_COMMANDS: ReadonlySet<string> = listed(
  `confirmRequest rejectRequest pause resume cancel clearFinished remove identify scanFolder ingest mount unmount
  addLocation removeLocation setDefaultLocation migrate abortMigration recoverMigrations favorite touch updateCatalog
  clearPreviews cancelMigration clean`,
);

/** Consents, places on the disk and addresses, which come from the user's own actions alone. */
const USER_ONLY_ARGS = listed(
  `acceptedTerms accepted_terms allowUnverified allow_unverified localArchive local_archive localFolder local_folder
  path dir project projectDir project_dir url force noMount no_mount`,
);

/** The arguments of an agent's call to the instrument library, without what only the user may say. */
export function cleanLibraryArgs(
  tool: string,
  given: Record<string, unknown>,
  locations: readonly string[] | null = null,
): Record<string, unknown> {
  const { op, location } = given;
  if (tool === 'tessik_library' && typeof op === 'string' && (USER_ONLY_COMMANDS.has(op) || op === 'subscribe')) {
    throw new TessikError(REFUSALS.userOnly, `needs_user: ${op}`);
  }
  const isKnown = typeof location === 'string' && locations?.includes(location) === true;
  const isAllowed = (name: string) => !USER_ONLY_ARGS.has(name) && (name !== 'location' || isKnown);
  return Object.fromEntries(Object.entries(given).filter(([name]) => isAllowed(name)));
}
