/*
 * Turns a table of two-language drum names into a lookup from key number to name in one language.
 * The table holds no numbers of its own: a name's position, counted from the first key, decides
 * which key it belongs to.
 */
import type { Texts } from '@lumivane/core/music';

const name = (zh: string, en: string): Texts => ({ zh, en });

/** The keys of a drum kit by General MIDI, from 35 on. */
const FIRST = 35;
/**
 * The order is the data: an entry's key is 35 plus its index, so 'Side stick' at index 2 is key 37
 * and the last entry is key 81. Inserting or dropping a line shifts the names after it.
 */
const DRUM_NAMES = [
  name('低音鼓 2', 'Bass drum 2'),
  name('低音鼓 1', 'Bass drum 1'),
  name('边击', 'Side stick'),
  name('军鼓 1', 'Snare 1'),
  name('拍手', 'Hand clap'),
  name('军鼓 2', 'Snare 2'),
  name('落地嗵鼓 低', 'Low floor tom'),
  name('闭合踩镲', 'Closed hi-hat'),
  name('落地嗵鼓 高', 'High floor tom'),
  name('踏板踩镲', 'Pedal hi-hat'),
  name('低嗵鼓', 'Low tom'),
  name('开放踩镲', 'Open hi-hat'),
  name('中低嗵鼓', 'Low-mid tom'),
  name('中高嗵鼓', 'High-mid tom'),
  name('碎音镲 1', 'Crash 1'),
  name('高嗵鼓', 'High tom'),
  name('叮叮镲 1', 'Ride 1'),
  name('中国镲', 'China cymbal'),
  name('叮叮镲帽', 'Ride bell'),
  name('铃鼓', 'Tambourine'),
  name('溅音镲', 'Splash cymbal'),
  name('牛铃', 'Cowbell'),
  name('碎音镲 2', 'Crash 2'),
  name('颤音刮板', 'Vibraslap'),
  name('叮叮镲 2', 'Ride 2'),
  name('高邦戈鼓', 'High bongo'),
  name('低邦戈鼓', 'Low bongo'),
  name('康加鼓 高闷音', 'Mute high conga'),
  name('康加鼓 高开音', 'Open high conga'),
  name('低康加鼓', 'Low conga'),
  name('高天巴鼓', 'High timbale'),
  name('低天巴鼓', 'Low timbale'),
  name('高阿哥哥铃', 'High agogo'),
  name('低阿哥哥铃', 'Low agogo'),
  name('卡巴萨', 'Cabasa'),
  name('沙锤', 'Maracas'),
  name('短哨', 'Short whistle'),
  name('长哨', 'Long whistle'),
  name('短刮瓜', 'Short guiro'),
  name('长刮瓜', 'Long guiro'),
  name('响棒', 'Claves'),
  name('高木鱼', 'High wood block'),
  name('低木鱼', 'Low wood block'),
  name('闷音库伊卡鼓', 'Mute cuica'),
  name('开音库伊卡鼓', 'Open cuica'),
  name('闷音三角铁', 'Mute triangle'),
  name('开音三角铁', 'Open triangle'),
];

/**
 * Builds a new object per call, so a caller may change its result. The numeric keys become
 * strings, as in '37'.
 */
export const drumNames = (lang: keyof Texts): Record<string, string> =>
  Object.fromEntries(DRUM_NAMES.map((texts, index) => [FIRST + index, texts[lang]]));
