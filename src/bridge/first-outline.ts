import type { Ipc } from '@lumivane/core/capabilities';
import type { LibraryOutline, PackedFiles } from '@lumivane/core/channels';

/** Milliseconds for which the page waits for the outline, and for which this answers in place of the library. */
const PATIENCE = 300;
const LASTING = 1000;

const utf8 = new TextDecoder('utf-8', { ignoreBOM: true });

/** What the outline says to a request; undefined where it says nothing. */
function answerFrom({ root, lists, paths, files }: LibraryOutline): (channel: string, asked: unknown) => unknown {
  const entries = new Map(lists);
  let end = 0;
  const contents = new Map(
    files.sizes.map((size, at) => {
      end += size ?? 0;
      return [paths[at]!, size === null ? null : files.bytes.subarray(end - size, end)];
    }),
  );
  function packed(wanted: string[]): PackedFiles {
    const found = wanted.map((path) => contents.get(path) ?? null);
    const bytes = new Uint8Array(found.reduce((sum, one) => sum + (one?.length ?? 0), 0));
    let at = 0;
    for (const one of found) {
      if (one) bytes.set(one, at);
      at += one?.length ?? 0;
    }
    return { sizes: found.map((one) => one?.length ?? null), bytes };
  }
  return (channel, asked) => {
    if (channel === 'vault:current') return root;
    const wanted = [asked].flat() as string[];
    if (channel === 'fs:listMany' && wanted.every((folder) => entries.has(folder)))
      return wanted.map((folder) => entries.get(folder));
    if (!wanted.every((path) => contents.has(path))) return undefined;
    if (channel === 'fs:readPacked') return packed(wanted);
    const content = contents.get(wanted[0]!);
    return channel === 'fs:readText' ? content && utf8.decode(content) : undefined;
  };
}

/**
 * Has the library's outline read while the page's scripts still load, and answers these with it: so the first frame has
 * the shelf. It ends with the first news of a change, and with whatever else the page does to the library.
 */
export function withFirstOutline(ipc: Ipc): Ipc {
  /** Let go at the end, with all that it holds. */
  let outline: Promise<ReturnType<typeof answerFrom>> | undefined;
  const end = () => {
    outline = undefined;
    ipc.off('vault:changed', end);
  };
  ipc.on('vault:changed', end);
  outline = (ipc.invoke('vault:outline') as Promise<LibraryOutline>).then(answerFrom);
  outline.then(() => setTimeout(end, LASTING), end);
  /** What can't be had soon is asked for in the usual way. */
  const late = () => new Promise<undefined>((resolve) => setTimeout(resolve, PATIENCE));

  return {
    ...ipc,
    async invoke(channel, ...args) {
      const reading = outline;
      if (!reading || !/^(vault|fs):/.test(channel)) return ipc.invoke(channel, ...args);
      const known = await Promise.race([reading, late()]).catch(() => undefined);
      const answer = known?.(channel, args[0]);
      if (answer !== undefined && outline === reading) return answer;
      end();
      return ipc.invoke(channel, ...args);
    },
  };
}
