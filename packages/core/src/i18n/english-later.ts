// Takes the dictionary's place in a program: its many files would hold up the start of the browser.
export let english: Record<string, string> = {};

export async function loadEnglish(): Promise<void> {
  ({ english } = await import('./en/index.ts'));
}
