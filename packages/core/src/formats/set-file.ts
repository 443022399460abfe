import { isInnerPath } from './inner-path.ts';
import { isRecord, type JsonRecord, parseJson, toJsonFile } from './json.ts';

/** The set file; keys of other versions are kept beside these. */
export interface SetMeta {
  /** As the user typed it; the folder's name is a cleaned form of it. */
  name: string;
  created: string;
  opened?: string;
  /** Paths below `sources`. */
  sourceFolders?: string[];
  /** Source file names in the user's order. */
  sourceOrder?: string[];
  sourceAdded?: Record<string, string>;
  /**
   * Sources that an agent has made or brought, by the time at which they were added: that stays with a source also where
   * an older version renames it.
   */
  agentSources?: Record<string, string>;
  /**
   * In the same way, by what cards know a source that comes from another set. Empty where two devices have each added one
   * of that name, and nobody can tell whose time this is.
   */
  sourceIds?: Record<string, string>;
  /** The PDF that was last made of a TeX source, by that source's name. */
  compiled?: Record<string, { name: string; sha256: string }>;
  /** File name inside the set folder. */
  cover?: string;
  [key: string]: unknown;
}

export const SET_FILE = '.set.json';

const isText = (value: unknown): value is string => typeof value === 'string';
const isTextList = (value: unknown) => Array.isArray(value) && value.every(isText);
const isTextRecord = (value: unknown) => isRecord(value) && Object.values(value).every(isText);
const isSourceFolder = (path: string) => isInnerPath(path) && path.split('/').every((name) => name && name !== '.');

const OPTIONAL: Record<string, (value: unknown) => boolean> = {
  opened: isText,
  sourceFolders: isTextList,
  sourceOrder: isTextList,
  sourceAdded: isTextRecord,
  agentSources: isTextRecord,
  sourceIds: isTextRecord,
  compiled: (value) => isRecord(value) && Object.values(value).every(isTextRecord),
  // It is removed when another is chosen.
  cover: (value) => isText(value) && /^[^/\\]+\.(?:png|jpe?g|webp|gif|avif|svg)$/i.test(value),
};

/** Whether an agent has made or brought the source of that name. */
export const isFromAgent = ({ sourceAdded, agentSources }: SetMeta, name: string): boolean =>
  agentSources?.[sourceAdded?.[name] ?? ''] !== undefined;

/**
 * By what cards know the source that was added at that time, whatever name and set it gets. Many that come at once into
 * several sets may have the same times, so it also says which set was the first.
 */
export const sourceIdAt = ({ created, sourceIds }: SetMeta, time: string): string =>
  sourceIds?.[time] ?? `${time}/${created}`;

/** What a set file says, or null when it can't be read; a missing name becomes the set's id. */
export function parseSetMeta(text: string, set: string): SetMeta | null {
  const file = parseJson(text);
  if (!isRecord(file)) return null;
  const meta: JsonRecord = { ...file };
  if (!isText(meta.name)) meta.name = set;
  if (!isText(meta.created)) meta.created = '';
  for (const key in OPTIONAL) if (key in meta && !OPTIONAL[key]?.(meta[key])) delete meta[key];
  if (meta.sourceFolders) meta.sourceFolders = (meta.sourceFolders as string[]).filter(isSourceFolder);
  return meta as SetMeta;
}

/** The text of the set's file. */
export const setMetaToJson = (meta: SetMeta): string => toJsonFile(meta);
