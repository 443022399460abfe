// No road leads to this computer from outside.
export * from '../../../src/main/remote/lines/index.ts';
export const tsInfo = async () => ({
  state: 'missing',
  url: null,
  https: false,
  serve: null,
  conflict: null,
  error: null,
});
