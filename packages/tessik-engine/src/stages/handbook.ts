import type { Texts } from '@lumivane/core/music';

/** By topic, what to know about mixing with this engine. */
export const HANDBOOK: Record<string, readonly Texts[]> = {
  flow: [
    {
      zh: '顺序：先把推子全拉到差不多的电平，再调声像，然后均衡、动态、空间，最后才动主输出。每走一步听一遍整体，不要单独听一条轨道太久。',
      en: 'Order: first rough levels, then panning, then equalizers, dynamics and space, the master last. Listen to the whole after each step, and to single tracks only briefly.',
    },
    {
      zh: '改完用“听一遍混音”量一次：看真峰值、整体响度和每条轨道相对整体的响度。数字只用来确认耳朵听到的。',
      en: 'Then measure it by listening to the mix: true peak, loudness, and each track against the whole. The figures confirm what the ears say, no more.',
    },
  ],
  balance: [
    {
      zh: '从最重要的一条开始，通常是人声或主旋律，其他的都围着它加。主输出峰值留 6 dB 左右，之后才有余地。',
      en: 'Begin with what matters most, usually the voice or the lead, and add the others around it. Leave some 6 dB of headroom on the master.',
    },
    {
      zh: '低音、底鼓、军鼓和人声放中间；和声与打击乐往两边放，左右的分量要相当。',
      en: 'Bass, kick, snare and voice stay in the middle; chords and percussion go to the sides, with equal weight left and right.',
    },
  ],
  eq: [
    {
      zh: '先减后加。除了低音和底鼓，其他轨道用高通切掉 80–120 Hz 以下；发闷就在 200–400 Hz 减 2–3 dB，刺耳就在 2–4 kHz 减一点。',
      en: 'Cut before you boost. Except for bass and kick, take away what lies below 80–120 Hz; against mud cut 2–3 dB at 200–400 Hz, against harshness a little at 2–4 kHz.',
    },
    {
      zh: '两条轨道抢同一个频段时，只让一条在那里突出，另一条在那里让开。',
      en: 'Where two tracks fight over one band, let one of them have it and cut the other there.',
    },
  ],
  dynamics: [
    {
      zh: '压缩是为了稳，不是为了响：比率 2–4，起控慢一点（10–30 ms）能保住冲击感，减 3–6 dB 就够。',
      en: 'Compression steadies, it need not make louder: ratio 2–4, a slower attack (10–30 ms) keeps the punch, 3–6 dB of reduction are enough.',
    },
    {
      zh: '低音被底鼓盖住时，用底鼓做侧链，让低音在每次底鼓响时让一下。',
      en: 'When the kick drowns in the bass, duck the bass by a sidechain from the kick.',
    },
  ],
  space: [
    {
      zh: '混响放在总线上，用发送来加，大家才像在同一个房间里。快歌用短的（1 秒左右），慢歌可以到 2–3 秒。低音和底鼓不加。',
      en: 'Put the reverb on a bus and feed it by sends, so that all stand in one room: about a second for fast songs, up to 2–3 for slow ones. None on bass and kick.',
    },
    {
      zh: '预延迟 20–40 ms 能让人声留在前面；混响本身切掉 200 Hz 以下，就不会浑。',
      en: 'A pre-delay of 20–40 ms keeps the voice in front; without its lows below 200 Hz a reverb stays clear.',
    },
    {
      zh: '全部混响加起来比整体低 15 LU 左右；只低 9 LU 时，前面的声音就糊了。',
      en: 'All reverb together lies about 15 LU below the whole mix; at 9 LU below, what stands in front gets washed out.',
    },
  ],
  vocal: [
    {
      zh: '人声一般比整体低 1–4 LU，听得清每个字就对了。先压一道稳住，再加混响。',
      en: 'A voice usually lies 1–4 LU below the whole mix: right is when every word is understood. First steady it with a compressor, then add reverb.',
    },
    {
      zh: '没有选歌手的人声轨由引擎自带的简单歌声来唱，字听得清，但不像真人：混响可以多给一点。要更好，就换上声库，或者录一遍人声。',
      en: "A vocal track without a singer is sung by the engine's own simple voice, whose words are clear but which doesn't sound human: it bears more reverb. For a better one use a voicebank, or record the voice.",
    },
  ],
  master: [
    {
      zh: '母带只做小改动：低频合成单声道、轻微的黏合压缩（减 1–2 dB）、限制器上限 -1 dBTP。流媒体大约 -14 LUFS，再响也会被调低。',
      en: 'A master changes little: lows in mono, gentle glue compression (1–2 dB), a limiter with a ceiling of -1 dBTP. Streaming plays at about -14 LUFS and turns down what is louder.',
    },
    {
      zh: '要是母带阶段需要动 3 dB 以上，多半该回去改混音。',
      en: 'If the master needs changes of more than 3 dB, the mix is where to make them.',
    },
  ],
};
