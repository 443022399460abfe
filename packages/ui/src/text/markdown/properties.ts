const properties =
  /^---[ \t]*\n(?:[^\s:#-][^\n:]*:(?:[ \t][^\n]*)?\n(?:(?!---[ \t]*(?:\n|$))[ \t-][^\n]*\n)*)+---[ \t]*(?=\n|$)/;

/** How much of a note's start are its properties, between lines of hyphens: they describe the text and are no part of it. */
export const propertiesLength = (text: string): number => properties.exec(text)?.[0].length ?? 0;
