/** Songs come from anywhere: what a prompt quotes of them can't begin a line of its own. */
export const oneLine = (text: string): string => text.replace(/[\s\u0085]+/g, ' ').trim();
