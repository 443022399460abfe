/**
 * Maps the Chinese texts of page translation and bilingual subtitles to English. In “Translation
 * failed: {msg}” the reason stays last on its line, which lets `refilled` translate a telling
 * reason separately.
 */
export default {
  翻译: 'Translate',
  翻译选项: 'Translation options',
  只显示译文: 'Show only the translation',
  译文半透明: 'Fade the translation',
  '按住 ⇧ 悬停翻译一段': 'Hold ⇧ over a paragraph to translate it',
  视频双语字幕: 'Bilingual video subtitles',
  '内置的网页翻译：双语对照、悬停翻译、视频双语字幕':
    'Built-in page translation: both languages together, on hover, and in video subtitles',
  译成: 'Into',
  跟界面语言: 'The interface’s language',
  翻译用: 'Translate with',
  'Google 翻译': 'Google Translate',
  '翻译失败：{msg}': 'Translation failed: {msg}',
  '还没配置 AI 模型：在设置里配置，或在翻译选项里改用 Google 翻译':
    'No AI model is set up yet: set one up in the settings, or choose Google Translate in the translation options',
};
