import { appendFileSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

/** Stands before the entries that its file lacks. */
interface Mark {
  file: string;
}

/**
 * What has been done to a song since its file was written. It is on the disk before anybody hears of it, so that no edit
 * goes with an engine that dies.
 */
export class Journal<Entry extends object> {
  private readonly path: string;
  private readonly log: (line: string) => void;
  private lines: string[] = [];
  /** The hash of the song's file from which the entries go on. */
  private base = '';
  private isPaused = false;
  /** Whether the disk holds all lines, so that more can follow: a full disk or a kill may have cut one. */
  private isWhole = false;

  constructor(path: string, log: (line: string) => void) {
    this.path = path;
    this.log = log;
  }

  get count(): number {
    return this.lines.length;
  }

  /** For a new song: nothing was done before its file. */
  begin(file: string): void {
    this.base = file;
    this.attempt(() => rmSync(this.path, { force: true }));
  }

  /** Does anew what was done after this file, in its order, and goes on from there. */
  recover(file: string, redo: (entry: Entry) => void): void {
    this.base = file;
    this.isPaused = true;
    try {
      for (const line of entriesAfter(file, readFileSync(this.path, 'utf8'))) {
        redo(JSON.parse(line));
        this.lines.push(line);
      }
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') this.log(`${this.path}: ${error}`);
    } finally {
      this.isPaused = false;
    }
  }

  add(entry: Entry): void {
    if (this.isPaused) return;
    const line = JSON.stringify(entry);
    this.lines.push(line);
    this.attempt(() => (this.isWhole ? this.append(line) : this.writeAll()));
  }

  /** Before a file with this hash takes the former one's place: it will hold all entries up to here. */
  mark(file: string): void {
    if (this.lines.length === 0) return;
    this.attempt(() => {
      if (!this.isWhole) this.writeAll();
      this.append(JSON.stringify({ file } satisfies Mark));
    });
  }

  /** The song's file is this one now, and holds the first `count` entries. */
  goOn(file: string, count: number): void {
    this.base = file;
    this.lines.splice(0, count);
    this.attempt(() => {
      if (this.lines.length > 0) return this.writeAll();
      this.isWhole = false;
      // The song may come to be as its file was before.
      rmSync(this.path, { force: true });
    });
  }

  private append(line: string): void {
    this.isWhole = false;
    appendFileSync(this.path, `${line}\n`);
    this.isWhole = true;
  }

  private writeAll(): void {
    this.isWhole = false;
    mkdirSync(dirname(this.path), { recursive: true });
    const mark: Mark = { file: this.base };
    const beside = `${this.path}.new`;
    writeFileSync(beside, `${[JSON.stringify(mark), ...this.lines].join('\n')}\n`);
    renameSync(beside, this.path);
    this.isWhole = true;
  }

  /** The song itself is saved in a moment, so a full disk is told of there. */
  private attempt(write: () => void): void {
    try {
      write();
    } catch (error) {
      this.log(`${this.path}: ${error}`);
    }
  }
}

function entriesAfter(file: string, text: string): string[] {
  // The last line may have been cut off.
  const lines = text.split('\n').slice(0, -1);
  const isMark = (line: string) => line.startsWith('{"file":');
  const start = lines.lastIndexOf(JSON.stringify({ file } satisfies Mark));
  return start < 0 ? [] : lines.slice(start + 1).filter((line) => !isMark(line));
}
