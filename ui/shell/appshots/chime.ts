/** Seconds after the start, Hertz from and to, peak gain, seconds. */
const TONES = [
  { after: 0, from: 880, to: 1046.5, peak: 0.07, length: 0.11 },
  { after: 0.075, from: 1318.5, to: 1568, peak: 0.055, length: 0.16 },
];
/** A gain can't fall exponentially to nothing. */
const SILENCE = 0.0001;

/** Two short rising tones: an appshot has arrived. Silent where there is no audio output. */
export function playAppshotChime() {
  try {
    const context = new AudioContext();
    const filter = new BiquadFilterNode(context, { type: 'lowpass', frequency: 5200 });
    const volume = new GainNode(context, { gain: 0.9 });
    filter.connect(volume).connect(context.destination);
    for (const tone of TONES) playTone(context, filter, tone);
    setTimeout(() => context.close().catch(() => {}), 600);
  } catch {
    // The picture itself tells of the appshot.
  }
}

function playTone(context: AudioContext, output: AudioNode, { after, from, to, peak, length }: (typeof TONES)[number]) {
  const start = context.currentTime + 0.01 + after;
  const oscillator = new OscillatorNode(context, { type: 'sine', frequency: from });
  oscillator.frequency.setValueAtTime(from, start);
  oscillator.frequency.exponentialRampToValueAtTime(to, start + 0.045);
  const gain = new GainNode(context, { gain: SILENCE });
  gain.gain.setValueAtTime(SILENCE, start);
  gain.gain.exponentialRampToValueAtTime(peak, start + 0.008);
  gain.gain.exponentialRampToValueAtTime(SILENCE, start + length);
  oscillator.connect(gain).connect(output);
  oscillator.start(start);
  oscillator.stop(start + length + 0.02);
}
