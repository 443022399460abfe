import { type ErrorRecord, type Issue, TessikError, type Texts } from '@lumivane/core/music';

/** An issue whose texts are chosen when it leaves the engine. */
export type Remark = Omit<Issue, 'message' | 'fixHint'> & { message: Texts; fixHint?: Texts };

export const issueOf = ({ message, fixHint, ...rest }: Remark, lang: keyof Texts): Issue => ({
  ...rest,
  message: message[lang],
  ...(fixHint && { fixHint: fixHint[lang] }),
});

/** An error that speaks the language of whoever asked. */
export class Refusal extends TessikError {
  readonly texts: Texts;
  readonly remarks: Remark[];

  constructor(code: string, texts: Texts, remarks: Remark[] = []) {
    super(code, texts.en);
    this.texts = texts;
    this.remarks = remarks;
  }
}

/** Refuses a request. With `where`, the answer names that place of the song as an issue too. */
export function refusal(code: string, zh: string, en: string, where?: string): Refusal {
  const message = { zh, en };
  return new Refusal(code, message, where ? [{ code, severity: 'error', message, where }] : []);
}

export function errorRecord(error: unknown, lang: keyof Texts): ErrorRecord {
  if (error instanceof Refusal)
    return { code: error.code, message: error.texts[lang], issues: error.remarks.map((one) => issueOf(one, lang)) };
  if (error instanceof TessikError) return { code: error.code, message: error.message, issues: error.issues };
  const message = error instanceof Error ? error.message : String(error);
  return { code: 'engine.failed', message, issues: [] };
}
