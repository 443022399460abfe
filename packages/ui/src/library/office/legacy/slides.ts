/** The texts of PowerPoint 97-2003 files. Names and offsets are those of the published format, [MS-PPT]. */
import { tx } from '@lumivane/core/i18n';
import { isCompoundFile } from '../../office-files/index.ts';
import { damagedFile, narrowText, openCompoundFile, viewOf, wideText } from './compound-file.ts';

export interface LegacySlide {
  title: string;
  blocks: { list: boolean; paragraphs: string[] }[];
  notes: string[];
  hidden: boolean;
}

interface TextEntry {
  /** -1 before any header. */
  type: number;
  text: string;
}

/** A record, with the bounds of its data. */
interface PptRecord {
  type: number;
  instance: number;
  isContainer: boolean;
  start: number;
  end: number;
}

const HEADER = 8;
const RECORD = {
  slideAtom: 1007,
  slidePersist: 1011,
  showAtom: 1017,
  textHeader: 3999,
  chars: 4000,
  bytes: 4008,
  slideList: 4080,
};
const LIST = { slides: 0, notes: 2 };
const TITLES = [0, 6];
const BODIES = [1, 7, 8];
const NOTES = 2;
/** Among the flags of how a slide is shown, and where they stand. */
const HIDDEN = { at: 10, flag: 4 };
const ENCRYPTED = 0xf3d1c4df;

function recordAt(stream: Uint8Array, at: number): PptRecord {
  const view = viewOf(stream);
  const first = view.getUint16(at, true);
  const start = at + HEADER;
  const end = Math.min(stream.length, start + view.getUint32(at + 4, true));
  return { type: view.getUint16(at + 2, true), instance: first >> 4, isContainer: (first & 15) === 15, start, end };
}

function recordsIn(stream: Uint8Array, { start, end }: Pick<PptRecord, 'start' | 'end'>): PptRecord[] {
  const records: PptRecord[] = [];
  for (let at = start; at + HEADER <= end; at = records.at(-1)!.end) {
    const record = recordAt(stream, at);
    records.push({ ...record, end: Math.min(record.end, end) });
  }
  return records;
}

/** The texts between two offsets in the order of their records, each with the type that the last header named. */
export function readPptTexts(
  stream: Uint8Array,
  from: number,
  to: number,
  entries: TextEntry[] = [],
  state = { type: -1 },
): TextEntry[] {
  for (const { type, isContainer, start, end } of recordsIn(stream, { start: from, end: to })) {
    if (isContainer) readPptTexts(stream, start, end, entries, state);
    else if (type === RECORD.textHeader) state.type = viewOf(stream).getUint32(start, true);
    else if (type === RECORD.chars || type === RECORD.bytes)
      entries.push({ ...state, text: (type === RECORD.chars ? wideText : narrowText)(stream.subarray(start, end)) });
  }
  return entries;
}

/** Where the objects lie as of the last save; earlier saves leave their versions, and deleted slides, in the stream. */
function readDirectory(stream: Uint8Array, lastEdit: number): Map<number, number> {
  const u32 = (at: number) => viewOf(stream).getUint32(at, true);
  const offsets = new Map<number, number>();
  for (let edit = lastEdit, later = stream.length; edit > 0 && edit < later; [later, edit] = [edit, u32(edit + 16)]) {
    const { start, end } = recordAt(stream, u32(edit + 20));
    for (let at = start; at < end; ) {
      const [first, count] = [u32(at) & 0xfffff, u32(at) >>> 20];
      at += 4;
      for (let id = first; id < first + count; id++, at += 4) if (!offsets.has(id)) offsets.set(id, u32(at));
    }
  }
  return offsets;
}

const paragraphsOf = (entries: TextEntry[]): string[] =>
  entries
    .flatMap(({ text }) => text.split('\r'))
    .map((text) => text.replaceAll('\v', '\n').trim())
    // A lone asterisk stands for the slide's number or the date.
    .filter((text) => text && text !== '*');

function readSlides(stream: Uint8Array, lastEdit: number): LegacySlide[] {
  const u32 = (at: number) => viewOf(stream).getUint32(at, true);
  const offsets = readDirectory(stream, lastEdit);
  const object = (id: number) => recordAt(stream, offsets.get(id) ?? stream.length);
  const lists = recordsIn(stream, object(u32(lastEdit + 24))).filter(({ type }) => type === RECORD.slideList);

  /** A page has the texts of its placeholders behind its entry in the list, and the others among its shapes. */
  function pagesOf(kind: number) {
    const list = lists.find(({ instance }) => instance === kind);
    if (!list) return [];
    const entries = recordsIn(stream, list).filter(({ type }) => type === RECORD.slidePersist);
    return entries.map(({ start, end }, index) => {
      const page = object(u32(start));
      const next = entries[index + 1];
      const outline = readPptTexts(stream, end, next ? next.start - HEADER : list.end);
      return { id: u32(start + 12), page, texts: readPptTexts(stream, page.start, page.end, outline) };
    });
  }

  const notes = new Map(pagesOf(LIST.notes).map(({ id, texts }) => [id, texts]));
  return pagesOf(LIST.slides).map(({ page, texts }) => {
    const records = recordsIn(stream, page);
    const atom = records.find(({ type }) => type === RECORD.slideAtom);
    const show = records.find(({ type }) => type === RECORD.showAtom);
    const spoken = (atom && notes.get(u32(atom.start + 16))) ?? [];
    return {
      title: paragraphsOf(texts.filter(({ type }) => TITLES.includes(type)))
        .join(' ')
        .replaceAll('\n', ' '),
      blocks: texts
        .filter(({ type }) => !TITLES.includes(type))
        .map((entry) => ({ list: BODIES.includes(entry.type), paragraphs: paragraphsOf([entry]) }))
        .filter(({ paragraphs }) => paragraphs.length > 0),
      hidden: show !== undefined && (stream[show.start + HIDDEN.at]! & HIDDEN.flag) !== 0,
      notes: paragraphsOf(spoken.filter(({ type }) => type === NOTES)),
    };
  });
}

/** The slides of a .ppt file, in the order in which they are shown. */
export function readLegacySlides(bytes: Uint8Array): LegacySlide[] {
  if (bytes.length === 0) throw new Error(tx('文件是空的'));
  const streams = isCompoundFile(bytes) ? openCompoundFile(bytes) : undefined;
  const [stream, user] = [streams?.('PowerPoint Document'), streams?.('Current User')];
  if (!stream) throw new Error(tx('不是 PowerPoint 文件'));
  if (!user || user.length < 20) throw damagedFile();
  if (viewOf(user).getUint32(12, true) === ENCRYPTED) throw new Error(tx('文件有密码保护，请先去掉密码再导入'));
  try {
    return readSlides(stream, viewOf(user).getUint32(16, true));
  } catch {
    throw damagedFile();
  }
}
