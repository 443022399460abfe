import { type ErrorRecord, type Issue, REFUSALS, TessikError, type Texts } from '@lumivane/core/music';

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

const full = refusal(REFUSALS.diskFull, '磁盘满了，请腾出一些空间', 'The disk is full. Please make some room');
const forbidden = refusal(
  REFUSALS.pathRefused,
  '没有访问的权限，请检查文件和文件夹的权限',
  'No access. Please check the permissions of the file and its folder',
);

/** What the system's error codes mean to a person. */
const SYSTEM_FAULTS: Record<string, Refusal> = {
  ENOSPC: full,
  EDQUOT: full,
  EACCES: forbidden,
  EPERM: forbidden,
  EROFS: refusal(REFUSALS.pathRefused, '磁盘是只读的', 'The disk is read-only'),
  EIO: refusal('disk.failed', '磁盘读写出错，请检查它是否还连着', 'The disk failed. Please check that it is connected'),
};

export function errorRecord(thrown: unknown, lang: keyof Texts): ErrorRecord {
  const error: unknown = SYSTEM_FAULTS[(thrown as NodeJS.ErrnoException | null)?.code ?? ''] ?? thrown;
  if (error instanceof Refusal)
    return { code: error.code, message: error.texts[lang], issues: error.remarks.map((one) => issueOf(one, lang)) };
  if (error instanceof TessikError) return { code: error.code, message: error.message, issues: error.issues };
  const message = error instanceof Error ? error.message : String(error);
  return { code: 'engine.failed', message, issues: [] };
}
