// Nobody else writes into the library.
export const markOwn = (): void => {};
export const watchSources = (): void => {};
export const watchDirectory = () => ({ close() {} });
