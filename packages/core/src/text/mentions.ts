/**
 * For earlier talk that goes to an agent as part of the user's message. The agent would take every `@path` in it, even
 * one from a web page or a command's output, as the user's wish to attach that file.
 */
export const withoutMentions = (text: string): string => text.replace(/(?<![!-~])@(?!@*(?:\s|$))/g, '\\@');
