/*
 * Gathers what a conversation's messages produced and what they drew on. Each message goes through
 * the registered providers in `partOf`, and `chatOutputsAndSources` joins these parts, drops
 * repeats and turns the order round. Parts are kept per message object and finished lists per
 * conversation key, and both are reused while their inputs stay the same. A message must therefore
 * be replaced and not altered in place, or its old part is given again.
 */
import { decodeWholeAddress, isLocalPath, looksLikeFile } from '@lumivane/core/text';
import type { ChatMessage } from '../../chat/index.ts';
import { isWebAddress, linksFromText, linksFromToolOutput, withoutFencedCode } from '../links.ts';
import { joinRoot, mediaKindOf, resolveInRoot, shortPath } from '../paths.ts';
import { allCalls } from '../tools/digest.ts';
import { actionKindOf } from '../tools/kinds.ts';
import { shallowEqual } from './shallow-equal.ts';

/** The drag data type under which a list of outputs carries an output's id. */
export const OUTPUT_DRAG_TYPE = 'application/x-lumivane-output';

interface Item {
  id: string;
  title?: string;
  path?: string;
  url?: string;
  /** Id of the call that it came from. */
  tool?: string;
  /** Index of its message. */
  msg?: number;
  /** A time, where its provider knows one. */
  at?: number;
}

export interface SourceItem extends Item {
  kind: 'search' | 'web' | 'file' | 'link';
  query?: string;
}

export interface OutputItem extends Item {
  /** `widget`, `file`, a media kind, or a provider's own. */
  kind: string;
  thumb?: string;
}

export interface ProviderContext {
  key: string;
  root?: string;
}

type Provide<T> = (message: ChatMessage, index: number, context: ProviderContext) => T[];

export interface PanelProvider {
  outputs?: Provide<OutputItem>;
  sources?: Provide<SourceItem>;
}

export interface OutputsAndSources {
  outputs: OutputItem[];
  sources: SourceItem[];
}

export const outputIdentity = ({ path, id }: OutputItem): string => path ?? id;
/**
 * An address goes before a path, and a path before a query. The leading `?` keeps a search for
 * `notes.md` apart from a file of that path.
 */
export const sourceIdentity = ({ url, path, query, id }: SourceItem): string => url ?? path ?? `?${query ?? id}`;

/** Lets through only the first item of each identity. */
export function firstOfEach<T>(identity: (item: T) => string): (item: T) => boolean {
  // The returned test remembers what it has let through, so every pass over a list needs a fresh
  // one. `add` returns the set, which is truthy, so a first item passes.
  const seen = new Set<string>();
  return (item) => !seen.has(identity(item)) && Boolean(seen.add(identity(item)));
}

export const messageSources: Provide<SourceItem> = ({ role, tools, text }, msg, { root }) => {
  if (role !== 'assistant') return [];
  const items: SourceItem[] = [];
  for (const { id, name, status, detail, path, kvr } of allCalls(tools)) {
    // A failed call gets no kind, so none of the branches below takes anything from it.
    const kind = status === 'err' ? undefined : actionKindOf(name);
    const from = { id, msg, tool: id };
    if (kind === 'search') {
      if (detail) items.push({ ...from, kind: 'search', query: detail });
      const links = linksFromToolOutput(kvr?.out ?? '', 8);
      // Here `at` is the link's position, used to tell apart the links of one call, as in `id#0`
      // and `id#1`. It is not the time that `Item` has under that name.
      items.push(...links.map((link, at): SourceItem => ({ ...from, id: `${id}#${at}`, kind: 'web', ...link })));
    } else if (kind === 'fetch' && isWebAddress(detail ?? '')) items.push({ ...from, kind: 'web', url: detail });
    else if (kind === 'read' && (path || detail)) {
      items.push({ ...from, kind: 'file', path: joinRoot(root, path || detail!) });
    }
  }
  for (const link of linksFromText(text)) items.push({ id: `link@${msg}:${link.url}`, kind: 'link', msg, ...link });
  return items;
};

/**
 * Matches Markdown links and images: an optional `!`, a label, then a target in angle brackets,
 * which may hold spaces, or a bare one, which may not, and an optional quoted title. `[a](<my
 * file.md> "x")` gives `my file.md`. `matchAll` requires the `g` flag and throws without it.
 */
const TARGET = /(!?)\[[^\]\n]{0,500}\]\(\s*(?:<([^>\n]+)>|([^\s)]+))(?:\s+["'][^\n]*?["'])?\s*\)/g;

/** The local files that a text shows, links to or names in code. */
export function fileRefsInText(text: string): string[] {
  // Fenced blocks are taken out first, so that paths in sample code do not count as references.
  const prose = withoutFencedCode(text);
  const targets = [...prose.matchAll(TARGET)].map(([, image, enclosed, plain]) => ({
    image,
    path: decodeWholeAddress(enclosed ?? plain!),
  }));
  const spans = [...prose.matchAll(/`([^`\n]+)`/g)].map((span) => span[1]!);
  // The set drops repeats and keeps this order: images, then links, then code spans, whatever
  // their order in the text. Link targets were decoded above, while code spans are taken as
  // written.
  return [
    ...new Set([
      ...targets.filter(({ image, path }) => image && isLocalPath(path) && mediaKindOf(path)).map(({ path }) => path),
      ...targets.filter(({ image, path }) => !image && looksLikeFile(path)).map(({ path }) => path),
      ...spans.filter((span) => !/\s/.test(span) && looksLikeFile(span)),
    ]),
  ];
}

export const messageOutputs: Provide<OutputItem> = ({ role, tools, text }, msg, { root }) => {
  if (role !== 'assistant') return [];
  const items: OutputItem[] = [];
  // Without a path nothing is added. `more` is spread last and so can replace what is derived
  // here, as written files do with their kind.
  const addFile = (origin: string, path: string | undefined, more: Partial<OutputItem> = {}) => {
    if (!path) return;
    items.push({
      id: `${origin}:${path}`,
      kind: mediaKindOf(path) ?? 'file',
      path,
      title: shortPath(path),
      msg,
      ...more,
    });
  };
  for (const { id: tool, name, status, path, kvr, widget } of allCalls(tools)) {
    // A widget that failed or is not yet complete is no output.
    if (widget && !widget.err && !widget.partial) {
      items.push({ id: widget.id, kind: 'widget', title: widget.title, msg, tool });
    }
    for (const media of kvr?.media ?? []) addFile(tool, media, { tool });
    // Where the result lists media, the loop above has already added them, and the call's own path
    // is not listed as well.
    if (status === 'ok' && actionKindOf(name) === 'write' && path && !kvr?.media?.length) {
      addFile(tool, resolveInRoot(root, path), { kind: 'file', tool });
    }
  }
  for (const reference of fileRefsInText(text)) addFile(`text@${msg}`, resolveInRoot(root, reference));
  // Calls are added before references in the text, so a file that was written and then mentioned
  // appears once, as the call's output and with its `tool` id.
  return items.filter(firstOfEach(outputIdentity));
};

/** Replaced with every change, so its identity is its version. */
let providers: PanelProvider[] = [{ outputs: messageOutputs, sources: messageSources }];

/** Adds to what every message gives. Gives the function that takes the provider out again. */
export function addPanelProvider(provider: PanelProvider): () => void {
  providers = [...providers, provider];
  return () => {
    providers = providers.filter((other) => other !== provider);
  };
}

/**
 * Held weakly, so a part can be freed together with its message.
 */
const parts = new WeakMap<ChatMessage, OutputsAndSources & { madeWith: unknown[] }>();

function partOf(message: ChatMessage, msg: number, context: ProviderContext): OutputsAndSources {
  // A part is made anew when the providers, the message's index or the root change. What a
  // provider gives for a message should depend on nothing else that can change, or it would go
  // stale.
  const madeWith = [providers, msg, context.root];
  const known = parts.get(message);
  if (known && shallowEqual(known.madeWith, madeWith)) return known;
  // Sets the index after the spread, so it holds whatever a provider wrote there, and gives items
  // without a time 0.
  const stamp = <T extends Item>(item: T): T => ({ ...item, msg, at: item.at ?? 0 });
  const part = {
    madeWith,
    outputs: providers.flatMap(({ outputs }) => outputs?.(message, msg, context) ?? []).map(stamp),
    sources: providers.flatMap(({ sources }) => sources?.(message, msg, context) ?? []).map(stamp),
  };
  parts.set(message, part);
  return part;
}

/**
 * Unlike the parts, these are held by key and stay until `forgetOutputsAndSources` is called.
 */
const results = new Map<string, { from: OutputsAndSources[]; lists: OutputsAndSources }>();

/** Each with the message that first gave it, the latest message first. */
export function chatOutputsAndSources(
  key: string,
  session: { messages: ChatMessage[]; project?: string },
): OutputsAndSources {
  // An unchanged message gives the very same part object, which lets the comparison below
  // recognise an unchanged conversation.
  const from = session.messages.map((message, index) => partOf(message, index, { key, root: session.project }));
  const known = results.get(key);
  if (known && shallowEqual(known.from, from)) return known.lists;
  const [isNewOutput, isNewSource] = [firstOfEach(outputIdentity), firstOfEach(sourceIdentity)];
  // Repeats are dropped from the oldest message on, before the order is reversed. If messages 0
  // and 2 both give `a.md` and message 2 also gives `b.md`, the list is `b.md`, `a.md`, with
  // `a.md` under message 0. Within a message the order stays.
  const lists = {
    outputs: from
      .map(({ outputs }) => outputs.filter(isNewOutput))
      .reverse()
      .flat(),
    sources: from
      .map(({ sources }) => sources.filter(isNewSource))
      .reverse()
      .flat(),
  };
  results.set(key, { from, lists });
  return lists;
}

/**
 * Drops only the joined lists. The parts stay with their messages, so a later request can join
 * them again without running the providers.
 */
export const forgetOutputsAndSources = (key: string): void => void results.delete(key);
