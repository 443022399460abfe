/** Whether a path that a library file names stays below the folder that it starts from. */
export const isInnerPath = (path: string): boolean => !/(?:^|[/\\])\.\.(?:[/\\]|$)|\0/.test(path);
