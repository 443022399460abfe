import { type Method, type Params, REFUSALS, type Result, type SongOutline } from '@lumivane/core/music';

/** Any method's name; those of the contract are checked with their parameters. */
export type AnyMethod = Method | (string & {});
export type ParamsOf<M extends AnyMethod> = M extends Method ? Params<M> : Record<string, unknown>;
// biome-ignore lint/suspicious/noExplicitAny: what the contract doesn't list can answer anything.
export type ResultOf<M extends AnyMethod> = M extends Method ? Result<M> : any;

export interface CallOptions {
  signal?: AbortSignal;
  onProgress?(progress: { fraction: number; text?: string; outline?: SongOutline }): void;
}

/** Whether an error says that the engine has no such method at all. */
export function isUnsupportedMethod(error: unknown, method: string): boolean {
  const { code, message = '' } = (error ?? {}) as { code?: unknown; message?: string };
  if (code === 'fixture.unsupported') return true;
  if (code !== REFUSALS.badRequest) return false;
  // An engine without a method of this family takes it for one of a project.
  if (method.startsWith('engine.') && message.includes('缺字符串参数 project')) return true;
  return message.includes(method) && /没有这个方法|unknown method|no such method/i.test(message);
}
