/** A remark of the engine on one place of the song. `where` reads `track:ID`, `track:ID/note:ID`, `track:ID/clip:ID` or `bar:N`. */
export interface Issue {
  code: string;
  severity: 'error' | 'warn';
  message: string;
  fixHint?: string;
  where?: string;
}

export interface ErrorRecord {
  code: string;
  message: string;
  issues?: Issue[];
}

/** Codes that clients, host and engine share. */
export const ENGINE_ERRORS = {
  disconnected: 'engine.disconnected',
  protocol: 'protocol.mismatch',
  notOpen: 'project.not_open',
  timeout: 'engine.timeout',
} as const;

/** Codes by which the engine refuses. */
export const REFUSALS = {
  badRequest: 'bad_request',
  cancelled: 'cancelled',
  notAvailable: 'not_available',
  noteGone: 'cmd.note_gone',
  notFound: 'cmd.not_found',
  versionConflict: 'project.version_conflict',
  outOfRange: 'cmd.out_of_range',
  frozen: 'cmd.frozen',
  derivedNote: 'cmd.derived_note',
  barOverlap: 'ir.bar.overlap',
  clipOverlap: 'cmd.clip_overlap',
  tooShort: 'cmd.too_short',
  sendLoop: 'cmd.send_loop',
  pathRefused: 'path.refused',
  fileMissing: 'file.missing',
  fileFormat: 'file.format',
  diskFull: 'disk.full',
  portTaken: 'port.taken',
  newerProject: 'project.newer',
  policyRequired: 'flow.policy_required',
  fixtureOnly: 'flow.fixture_only',
  userOnly: 'flow.user_only',
} as const;

/** An error that travels: the host answers with its record, and the client makes the same error of it again. */
export class TessikError extends Error {
  readonly code: string;
  readonly issues: Issue[];

  constructor(code: string, message: string, issues: Issue[] = []) {
    super(message);
    this.name = 'TessikError';
    this.code = code;
    this.issues = issues;
  }

  static from(record: ErrorRecord): TessikError {
    return new TessikError(record.code, record.message, record.issues);
  }
}
