/*
 * Collects issues per track from two sources and offers them by note. `set` and `feed` replace a
 * track's list within one source, and `prune` and `clear` remove entries. Each change then
 * rebuilds the note map from both sources and raises `rev`, by which a reader can tell that the
 * map is new.
 */
import type { Issue } from '@lumivane/core/music';

export interface IssuePlace {
  track: string;
  note?: string;
}

/** Reads `track:ID` and `track:ID/note:ID`. */
function issuePlace(where: string | undefined): IssuePlace | undefined {
  // "track:t/note:1" gives track t and note 1, "track:t" gives the track alone, and "bar:3" gives
  // undefined.
  const [, track, note] = where?.match(/^track:([^/]+)(?:\/note:(.+))?/) ?? [];
  return track === undefined ? undefined : { track, ...(note !== undefined && { note }) };
}

type Source = 'lint' | 'commit';

/** The engine's remarks by note: those of the lyric check, and those that came with edits. */
export class IssueIndex {
  rev = 0;
  private sources: Record<Source, Map<string, Issue[]>> = { lint: new Map(), commit: new Map() };
  private byNote = new Map<string, Issue[]>();

  get size(): number {
    return this.byNote.size;
  }

  of(note: string): Issue[] | undefined {
    return this.byNote.get(note);
  }

  set(source: Source, track: string, issues: readonly Issue[]): void {
    const tracks = this.sources[source];
    // Issues placed on another track are ignored, since they would be stored under the wrong key
    // and outlive their own track's next update.
    const kept = issues.filter(({ where }) => issuePlace(where)?.track === track);
    if (kept.length === 0 && !tracks.has(track)) return;
    if (kept.length > 0) tracks.set(track, kept);
    else tracks.delete(track);
    this.rebuild();
  }

  /** Takes what came with an edit. Tracks that it says nothing of keep what they have. */
  feed(issues: readonly Issue[]): void {
    // Issues without a track gather under the undefined key, which the loop skips.
    const byTrack = Map.groupBy(issues, ({ where }) => issuePlace(where)?.track);
    for (const [track, group] of byTrack) if (track !== undefined) this.set('commit', track, group);
  }

  /** Drops the remarks on notes that the test rejects; tells whether there were any. */
  prune(keeps: (note: string) => boolean): boolean {
    let dropped = false;
    for (const tracks of Object.values(this.sources)) {
      for (const [track, issues] of tracks) {
        // Remarks on the track as a whole name no note and are kept.
        const kept = issues.filter(({ where }) => {
          const note = issuePlace(where)?.note;
          return note === undefined || keeps(note);
        });
        if (kept.length === issues.length) continue;
        dropped = true;
        if (kept.length > 0) tracks.set(track, kept);
        else tracks.delete(track);
      }
    }
    if (dropped) this.rebuild();
    return dropped;
  }

  clear(): void {
    if (this.byNote.size === 0) return;
    for (const tracks of Object.values(this.sources)) tracks.clear();
    this.rebuild();
  }

  private rebuild(): void {
    const seen = new Set<string>();
    this.byNote = new Map();
    // Lint comes first, so its copy wins when a commit brought the same remark.
    for (const issue of [this.sources.lint, this.sources.commit].flatMap((tracks) => [...tracks.values()].flat())) {
      // Code and place identify a remark; the message isn't compared.
      const key = `${issue.code}\n${issue.where}`;
      const note = issuePlace(issue.where)?.note;
      if (seen.has(key) || note === undefined) continue;
      seen.add(key);
      const issues = this.byNote.get(note);
      if (issues) issues.push(issue);
      else this.byNote.set(note, [issue]);
    }
    this.rev++;
  }
}
