/** Signs of the private use area: before words with a reading above them, between the two, and after both. */
const [START, BETWEEN, END] = ['\ue005', '\ue006', '\ue007'];

/** Up to the next of these tags, so that a damaged file takes no longer than a sound one. */
const INSIDE = '((?:(?!</?w:(?:ruby|rt|rubyBase)[\\s>]).)*)';
const READING = new RegExp(
  `<w:ruby(?=[\\s>])${INSIDE}<w:rt>${INSIDE}</w:rt>\\s*<w:rubyBase>${INSIDE}</w:rubyBase>\\s*</w:ruby>`,
  'gs',
);
const TEXT = `([^${START}${BETWEEN}${END}]*)`;
const MARKED = new RegExp(START + TEXT + BETWEEN + TEXT + END, 'g');

const mark = (sign: string): string => `<w:r><w:t>${sign}</w:t></w:r>`;

/** Lifts words and their readings (furigana, pinyin) out of the run that holds both; the converter would drop them. */
export const liftReadings = (xml: string): string =>
  xml.replace(
    READING,
    (_, _look, reading: string, words: string) =>
      `</w:r>${mark(START)}${words}${mark(BETWEEN)}${reading}${mark(END)}<w:r>`,
  );

export const setReadings = (html: string): string => html.replace(MARKED, '<ruby>$1<rt>$2</rt></ruby>');
