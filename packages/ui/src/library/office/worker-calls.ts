import { tx } from '@lumivane/core/i18n';

type Reply<Result> = { result: Result } | { error: string };

/** Milliseconds after which a converter counts as caught in a damaged file. */
const PATIENCE = 180_000;

/** A worker knows no language, so what is meant for the user is a source text. Libraries speak of their own affairs. */
function sayable(error: unknown): string {
  if (error instanceof Error && /\p{Script=Han}/u.test(error.message)) return error.message;
  console.warn(error);
  return tx('这个文件读不出来：它已损坏，或者内容不正常');
}

/** In a worker: answers the page's one request. What `transfer` names of the result is handed over without a copy. */
export function answerWith<Request, Result>(
  convert: (request: Request) => Result | Promise<Result>,
  transfer?: (result: Result) => Transferable[],
): void {
  addEventListener('message', async ({ data }: MessageEvent<Request>) => {
    try {
      const result = await convert(data);
      postMessage({ result }, { transfer: transfer?.(result) });
    } catch (error) {
      postMessage({ error: sayable(error) });
    }
  });
}

/** Has a new worker convert something, and ends it, which frees all that the conversion took. */
export function askWorker<Result>(worker: Worker, request: unknown): Promise<Result> {
  const { promise, resolve, reject } = Promise.withResolvers<Result>();
  const timer = setTimeout(() => reject(new Error(tx('转换这个文件用时太久，已经停止'))), PATIENCE);
  worker.onmessage = ({ data }: MessageEvent<Reply<Result>>) =>
    'error' in data ? reject(new Error(tx(data.error))) : resolve(data.result);
  worker.onerror = (event) => {
    event.preventDefault();
    reject(new Error(event.message || tx('转换程序没能启动')));
  };
  worker.postMessage(request);
  return promise.finally(() => {
    clearTimeout(timer);
    worker.terminate();
  });
}
