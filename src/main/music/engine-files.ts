/*
 * Decides from the environment which engine file to load, how the engine is set up and where its
 * folders are. The functions get the environment handed in and keep no state, so a test can pass
 * plain objects. The `packaged` flag narrows what counts: a packaged application takes neither an
 * engine folder nor development settings from variables.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { HostOptions, LibraryDevOptions } from '@lumivane/core/music';
import { type EnginePlaces, resolveEnginePaths } from '@lumivane/tessik-client/native-files';

type Environment = Record<string, string | undefined>;

const DEFAULT_IDLE_MS = 60_000;
/**
 * An idle time of exactly this length still counts; a shorter one is dropped for the default, not
 * raised to this.
 */
const SHORTEST_IDLE_MS = 500;

const NATIVE_FOLDER = fileURLToPath(new URL('../../../native/tessik', import.meta.url));

/** The engine that comes with the application's own code. */
const OWN_ENGINE = fileURLToPath(new URL('../../../packages/tessik-engine/src/index.ts', import.meta.url));

/** A native engine where both its files are there, else our own, which needs no second file. */
export function findEngine(
  packaged: boolean,
  env: Environment,
  { platform, arch }: Pick<EnginePlaces, 'platform' | 'arch'> = process,
): Pick<HostOptions, 'nativePath' | 'pluginWorker'> {
  const devRepoRoot = packaged ? undefined : env.TESSIK_ENGINE_DIR;
  // An empty variable counts as unset here, like a packaged application.
  const places = devRepoRoot ? { devRepoRoot } : { nativeDir: NATIVE_FOLDER, workerDir: NATIVE_FOLDER };
  const { missing, nativePath, pluginWorker } = resolveEnginePaths({ platform, arch, ...places });
  return missing.length === 0 ? { nativePath, pluginWorker } : { nativePath: OWN_ENGINE };
}

export const isThere = ({ nativePath }: Pick<HostOptions, 'nativePath'>): boolean => existsSync(nativePath);

function libraryDev(env: Environment): LibraryDevOptions | undefined {
  const { KQ_MUSIC_CATALOG_DIR: catalogDir, KQ_MUSIC_DEV_FETCH: fetchRewrite } = env;
  // For ' , ' the split gives two parts that are empty once trimmed; the filter below drops both,
  // and `trustedKeys` is left out.
  const keys = (env.KQ_MUSIC_TRUSTED_KEYS ?? '').split(',').map((key) => key.trim());
  const trustedKeys = keys.filter((key) => key !== '');
  const options: LibraryDevOptions = {
    ...(catalogDir && { catalogDir }),
    ...(fetchRewrite && { fetchRewrite }),
    ...(trustedKeys.length > 0 && { trustedKeys }),
  };
  // Undefined instead of an empty object lets `settingsFrom` leave out the whole `libraryDev` key.
  return Object.keys(options).length > 0 ? options : undefined;
}

/** What the environment says of the engine; most of it counts in development only. */
export function settingsFrom(
  packaged: boolean,
  env: Environment,
): Pick<HostOptions, 'idleExitMs' | 'libraryDev' | 'maxOutputGainDb' | 'allowCrash'> {
  // Number('') is 0, so an empty variable would pass for a gain of 0 dB; it is made NaN instead
  // and dropped below, as 'abc' is.
  const maxGain = env.KQ_MUSIC_MAX_GAIN_DB ? Number(env.KQ_MUSIC_MAX_GAIN_DB) : Number.NaN;
  const gain = Number.isFinite(maxGain) ? { maxOutputGainDb: maxGain } : {};
  if (packaged) return { idleExitMs: DEFAULT_IDLE_MS, ...gain };
  // Unset gives NaN and empty gives 0, and both end at the default. So does '400', while '1000' is
  // kept.
  const idle = Number(env.KQ_MUSIC_IDLE_MS);
  const library = libraryDev(env);
  return {
    idleExitMs: Number.isFinite(idle) && idle >= SHORTEST_IDLE_MS ? idle : DEFAULT_IDLE_MS,
    ...gain,
    ...(library && { libraryDev: library }),
    ...(env.KQ_MUSIC_ALLOW_CRASH === '1' && { allowCrash: true }),
  };
}

/**
 * With `||` an empty variable also means the default folder, which `??` would not do.
 */
export const libraryRootIn = (userData: string, env: Environment): string =>
  env.KQ_MUSIC_LIBRARY || join(userData, 'tessik', 'library');

export const sepHomeIn = (userData: string, env: Environment): string =>
  env.TESSIK_SEP_HOME || join(userData, 'tessik', 'separate');
