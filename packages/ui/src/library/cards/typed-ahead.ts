/** What is typed for a new card before its title's field is there. */
let ahead: { keys: string } | null = null;

/** The field comes with the card, or soon after it. */
const SOON = 1000;

/** Keeps what is typed until the card that is being added has a field for its title. */
export function typeAhead(added: Promise<string | null>, keys = ''): void {
  const mine = { keys };
  ahead = mine;
  const end = () => {
    if (ahead === mine) ahead = null;
  };
  void added.then((node) => (node === null ? end() : void setTimeout(end, SOON)));
}

/** Takes a pressed key when it was meant for a field that is not there yet; tells whether it did. */
export function keepKey(key: string): boolean {
  if (!ahead) return false;
  if (key === 'Backspace') ahead.keys = ahead.keys.slice(0, -1);
  else if (key === 'Enter') ahead.keys += '\n';
  else if ([...key].length === 1) ahead.keys += key;
  return true;
}

/** Gives the field what was typed for it; `rest` is what came after Enter, if that was pressed. */
export function typedAhead(): { title: string; rest?: string } {
  const keys = ahead?.keys ?? '';
  ahead = null;
  const end = keys.indexOf('\n');
  return end < 0 ? { title: keys } : { title: keys.slice(0, end), rest: keys.slice(end + 1) };
}
