// What the card of each kind of tool item shows.
import type { JsonRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { imageBlocks, isImagePath, isMediaPath, noteCodexImage, stashImage } from '../../media/index.ts';
import { toolOutput } from '../../output/index.ts';
import { recordOf, textOf } from '../../streams/index.ts';
import { entriesOf, isGiven } from './fields.ts';

/**
 * Maps each type of tool item to what a card shows of it. `toolOf` looks the type up in `TOOLS`,
 * works out the name, arguments and error state at once, and wraps output and media in functions
 * for the caller to run when wanted. The optional members have defaults there: no output, no
 * media, no files, and an error judged by the item's status alone.
 */
interface ToolKind {
  name(item: JsonRecord): string;
  args(item: JsonRecord): JsonRecord;
  failed?(item: JsonRecord): boolean;
  output?(item: JsonRecord): string | undefined;
  /** Paths, never image data. */
  media?(item: JsonRecord): string[];
  /** What it edits. */
  files?(item: JsonRecord): string[];
}

const kindOf = (change: JsonRecord) => recordOf(change.kind).type;
/**
 * An empty status passes as finished; a non-empty one other than "completed" does not.
 */
const isUnfinished = ({ status }: JsonRecord) => !['', 'completed'].includes(textOf(status));
/**
 * The item's id and the image's index make the name, so two images of one item stay apart. An
 * image for which `stashImage` gives nothing is dropped, and the others keep their index.
 */
const stashed = ({ id }: JsonRecord, content: unknown) =>
  imageBlocks(content).flatMap((image, index) => stashImage(`codex-${id}-${index}`, image) ?? []);

const TOOLS: Record<string, ToolKind> = {
  commandExecution: {
    name: () => 'bash',
    args: ({ command, cwd }) => ({ command: textOf(command), cwd: textOf(cwd) }),
    // A missing exit code is no failure by itself. Before the end the status already makes this
    // true, which does no harm in a sub-agent's card: its `tool_start` carries no error state.
    failed: ({ status, exitCode }) => status !== 'completed' || (typeof exitCode === 'number' && exitCode !== 0),
    output: ({ aggregatedOutput }) => toolOutput(aggregatedOutput),
  },
  fileChange: {
    name({ changes }) {
      const kinds = entriesOf(changes).map(kindOf);
      // `every` is true for an empty list, hence the check of the length. One change that is not
      // an "add" makes the whole item an edit.
      return kinds.length > 0 && kinds.every((kind) => kind === 'add') ? 'write_file' : 'edit_file';
    },
    args: ({ changes }) => ({ path: textOf(entriesOf(changes)[0]?.path) }),
    failed: ({ status }) => status !== 'completed',
    // Media are shown from where they lie after the change: a moved file counts by its new path,
    // and a deleted one is left out.
    media: ({ status, changes }) =>
      entriesOf(status === 'completed' && changes)
        .filter((change) => kindOf(change) !== 'delete')
        .map((change) => textOf(recordOf(change.kind).move_path) || textOf(change.path))
        .filter(isMediaPath),
    // A move names both its paths, so a single moved file already gives two entries, and `toolOf`
    // then passes on the list.
    files: ({ changes }) =>
      entriesOf(changes)
        .flatMap(({ path, kind }) => [textOf(path), textOf(recordOf(kind).move_path)])
        .filter(Boolean),
  },
  mcpToolCall: {
    name: ({ server, tool }) => `mcp__${textOf(server)}__${textOf(tool)}`,
    args: (item) => recordOf(item.arguments),
    failed: (item) => isGiven(item.error) || isUnfinished(item),
    // The error is read only if the content gives no output. It may be a plain text or a record
    // with a message.
    output: ({ result, error }) =>
      toolOutput(entriesOf(recordOf(result).content)) ?? toolOutput(textOf(error) || textOf(recordOf(error).message)),
    media: (item) => stashed(item, recordOf(item.result).content),
  },
  dynamicToolCall: {
    name: ({ tool }) => textOf(tool),
    args: (item) => recordOf(item.arguments),
    // Only an explicit false counts, so an item that does not carry `success` yet is no failure.
    failed: ({ success }) => success === false,
    output: ({ contentItems }) =>
      toolOutput(
        entriesOf(contentItems).map((entry) => (entry.type === 'inputText' ? { ...entry, type: 'text' } : entry)),
      ),
    media: (item) => stashed(item, item.contentItems),
  },
  webSearch: {
    name: () => 'web_search',
    args: ({ query, action }) => ({ query: textOf(query) || textOf(recordOf(action).query) }),
  },
  collabAgentToolCall: { name: () => 'task', args: ({ prompt }) => ({ description: textOf(prompt) }) },
  contextCompaction: { name: () => 'compact_context', args: () => ({}) },
  imageGeneration: {
    name: () => 'image_gen',
    args: ({ revisedPrompt }) => ({ prompt: textOf(revisedPrompt) }),
    failed: (item) => isGiven(item.failure) || isUnfinished(item),
    // Asking for the media also reports the path through `noteCodexImage`, so this is more than a
    // lookup. A failed or unfinished image is neither noted nor returned.
    media({ status, failure, savedPath }) {
      const path = textOf(savedPath);
      if (status !== 'completed' || isGiven(failure) || !path) return [];
      noteCodexImage(path);
      return [path];
    },
  },
  imageView: {
    name: () => 'view_image',
    args: ({ path }) => ({ path: textOf(path) }),
    media: ({ path }) => [textOf(path)].filter(isImagePath),
  },
};

/** Nothing for an item without a card. The wait for a sub-agent has none: that agent's own card shows it. */
export function toolOf(item: JsonRecord) {
  const type = textOf(item.type);
  // The type comes from outside, and a plain lookup of "constructor" would find an inherited
  // member instead of a tool.
  const kind = Object.hasOwn(TOOLS, type) ? TOOLS[type] : undefined;
  if (!kind || (type === 'collabAgentToolCall' && item.tool === 'wait')) return undefined;
  // One file is already named in the arguments, so `edited` carries the list only from two entries
  // on.
  const files = kind.files?.(item) ?? [];
  return {
    /** For the events of its start and its end. */
    edited: files.length > 1 ? { files } : {},
    name: kind.name(item),
    args: kind.args(item),
    isError: kind.failed?.(item) ?? (item.status === 'failed' || item.status === 'declined'),
    output: () => kind.output?.(item),
    media: () => kind.media?.(item) ?? [],
  };
}

export function imageFailure(failure: unknown): string {
  const { type, resetsAt } = recordOf(failure);
  if (type !== 'usageLimitExceeded') return textOf(type) || tx('没有完成');
  const given = typeof resetsAt === 'number' ? resetsAt : Number(textOf(resetsAt));
  // The time may come in seconds or milliseconds. 1,700,000,000 is below the limit and is
  // multiplied by 1000; 1,700,000,000,000 is taken as it is.
  const reset = new Date(given > 1e12 ? given : given * 1000);
  // Put this way round, the test also catches an invalid date, whose NaN fails each comparison. An
  // empty text becomes 0 and ends here too.
  if (!(reset.getTime() > 0)) return tx('生图额度用完了');
  const time = [reset.getHours(), reset.getMinutes()].map((part) => String(part).padStart(2, '0')).join(':');
  return tx('生图额度用完了，{t} 恢复', { t: `${reset.getMonth() + 1}/${reset.getDate()} ${time}` });
}
