import type { CatalogShell, InstallMethod, ModelFlag, OptKey, ShellCaps, ShellState } from '@lumivane/core/channels';
import type { CompatEntry } from './versions.ts';

/** An update that is run as a list of arguments, without a shell and without `sudo`. */
export interface OneClickSpec {
  /** `self` is the shell's own executable. */
  tool: 'npm' | 'brew' | 'bun' | 'self';
  args: string[];
  /** The package or formula whose newest version is looked up. */
  latest?: { npm: string } | { brew: string };
  name?: string;
  /** Its help must list this subcommand: an older build would send the word to the model. */
  needsSub?: string;
}

/** All that can be known of a shell without running it. A folder may begin with `~/`. */
export interface ShellMeta extends CatalogShell {
  bin: string;
  aliases?: string[];
  /** Aliases are looked for only here, and their real path must match `aliasReal`. */
  aliasDirs?: string[];
  aliasReal?: RegExp;
  macBinDirs?: string[];
  /** Names another executable; a packaged build ignores it. */
  overrideEnv: string;
  unsupportedPlatforms?: string[];
  /** Where the native executable may lie, seen from the folder of a Windows launcher script. */
  winShim?: string[][];
  compat: CompatEntry;
  /** Commands for the user to run. */
  update?: Partial<Record<InstallMethod, string>> & { fallback: string };
  oneClick?: Partial<Record<InstallMethod, OneClickSpec>>;
  /** The files by which a project configures the shell, and whether it can run without them. */
  trust: { files: string[]; plainChoice: boolean };
  /** Shown before the first turn, until it is acknowledged. */
  terms?: { ackKey: string; title(): string; detail(): string };
  envBadges?: { badge: string; env: string }[];
  compactCommand?: string;
  /** Who asks before a writing tool of our MCP endpoint runs; the server, unless it says otherwise. */
  mcpAsked?: 'shell' | 'server';
  stateError?: Partial<Record<ShellState, (name: string, version?: string) => string>>;
}

export const OPT_KEYS: OptKey[] = ['speed', 'ultra', 'summary', 'style', 'fallback', 'web', 'verbosity', 'planRun'];
export const MODEL_FLAGS: ModelFlag[] = ['fast', 'ultra', 'serviceTiers'];
const PROPER_NOUNS = ['Ultracode', 'Ultra', 'Explanatory', 'Learning'];

export const NOT_YET = {
  ...{ fork: false, rollback: false, injectHistory: false, readHistory: false, askUser: false, mcp: false },
  ...{ goal: false, compact: false, toolResult: 'none', reasoning: 'none', commands: false, atFiles: 'expand' },
} as const satisfies Partial<ShellCaps>;

/** The texts that pages translate. No search for `tx` finds them, so a test holds them against the dictionary. */
export const metaTexts = ({ opts, effort, stateText = {}, badgeText = {}, install }: ShellMeta): string[] =>
  [
    ...opts.flatMap(({ label, note, inherit, choices }) => [
      ...[label, note, inherit],
      ...(Array.isArray(choices) ? choices.map((choice) => choice.label) : []),
    ]),
    ...[effort.topCost?.note, effort.topCost?.label],
    ...[stateText, badgeText, install?.title ?? {}, install?.body ?? {}].flatMap((texts) =>
      Object.values<string>(texts),
    ),
    ...[install?.after, install?.unsupported?.body],
  ].filter((text): text is string => text !== undefined && !PROPER_NOUNS.includes(text));
