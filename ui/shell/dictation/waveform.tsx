/*
 * Turns microphone samples into a moving picture of their loudness. WaveformRecorder reduces the
 * samples it is pushed to one peak per bucket, waveformBars works out from these where bars stand
 * and how high they are, and VoiceWaveform paints them on a canvas. The recorder is changed in
 * place without telling React, so the component reads it anew at each drawing instead of rendering
 * again.
 */
import { useEffect, useRef } from 'react';
import { useReducedMotion } from '../lib/use-reduced-motion';
import { MOST_SAMPLES } from './wav';
import './waveform.css';

/** Samples of one bar: 40 ms. */
const BUCKET = 640;
/** Pixels. */
const BAR = 3;
const STEP = 5;
const EDGE = 10;
const LOWEST = 2;
/** Above and below the highest bar. */
const MARGIN = 9;
const STILL_MS = 250;

/** The loudest moment of every 40 ms of a recording. */
export class WaveformRecorder {
  peaks: number[] = [];
  /** Of the bucket that still fills. */
  peak = 0;
  private count = 0;

  /** In buckets, with a fraction. */
  get position() {
    return this.count / BUCKET;
  }

  push(samples: Float32Array) {
    // The cut keeps `count` from passing MOST_SAMPLES: 4,800,000 samples make 7,500 peaks, and
    // whatever comes later is dropped.
    for (const sample of samples.subarray(0, MOST_SAMPLES - this.count)) {
      this.peak = Math.max(this.peak, Math.abs(sample));
      this.count += 1;
      if (this.count % BUCKET > 0) continue;
      this.peaks.push(this.peak);
      this.peak = 0;
    }
  }

  reset() {
    this.peaks = [];
    this.peak = 0;
    this.count = 0;
  }

  /** The whole recording in so many bars. */
  resample(bars: number): number[] {
    const levels = Array.from({ length: Math.max(0, Math.floor(bars)) }, () => 0);
    // A bucket that has begun but is not full counts too, so the end of a recording is not lost.
    // Six buckets in three bars go in pairs and the louder of each pair stays; three buckets in
    // six bars fill bars 0, 2 and 4 and leave the rest at 0.
    const buckets = this.position % 1 > 0 ? [...this.peaks, this.peak] : this.peaks;
    for (const [at, peak] of buckets.entries()) {
      const bar = Math.floor((at * levels.length) / buckets.length);
      const level = levels[bar];
      if (level !== undefined) levels[bar] = Math.max(level, peak);
    }
    return levels;
  }
}

interface WaveformBar {
  x: number;
  height: number;
}

/** What a box of that size shows: the newest level at the right, or the whole recording when nothing may move. */
export function waveformBars(waveform: WaveformRecorder, width: number, height: number, still: boolean): WaveformBar[] {
  const count = Math.ceil(Math.max(0, width - 2 * EDGE) / STEP);
  // The root lifts quiet sounds. In a box 48 high, a peak of 0.0625 gives 2 + 0.5 * 30 = 17, and
  // 0.25 or more gives the full 32.
  const barHeight = (peak: number) => LOWEST + Math.sqrt(Math.min(1, 4 * peak)) * Math.max(0, height - 2 * MARGIN);
  if (still) {
    return waveform.resample(count).map((peak, bar) => ({ x: EDGE + STEP * bar, height: barHeight(peak) }));
  }
  const { peaks, peak, position } = waveform;
  // Bar 0 is the bucket still filling. It drifts left with the filled fraction and, once full,
  // becomes bar 1 at fraction 0, which is the same place, so nothing jumps. The extra bar covers
  // the gap this opens at the left.
  return Array.from({ length: count + 1 }, (_, bar) => ({
    x: width - EDGE - BAR - (bar + (position % 1)) * STEP,
    height: barHeight(bar === 0 ? peak : (peaks.at(-bar) ?? 0)),
  }));
}

/** The level of the microphone while it records. Fills its parent. */
export function VoiceWaveform({ waveform }: { waveform: WaveformRecorder }) {
  const box = useRef<HTMLDivElement>(null);
  const still = useReducedMotion();

  useEffect(() => {
    const element = box.current;
    const canvas = element?.querySelector('canvas');
    const context = canvas?.getContext('2d');
    if (!element || !canvas || !context) return;
    const draw = () => {
      const { clientWidth: width, clientHeight: height } = element;
      context.setTransform(devicePixelRatio, 0, 0, devicePixelRatio, 0, 0);
      context.clearRect(0, 0, width, height);
      context.save();
      context.beginPath();
      context.rect(EDGE, 0, Math.max(0, width - 2 * EDGE), height);
      context.clip();
      context.fillStyle = getComputedStyle(element).color;
      context.beginPath();
      for (const bar of waveformBars(waveform, width, height, still)) {
        context.roundRect(bar.x, (height - bar.height) / 2, BAR, bar.height, BAR / 2);
      }
      context.fill();
      context.restore();
    };
    // Setting the size of a canvas wipes it, so it is drawn again at once. The observer also
    // reports when observing begins, which gives the canvas its first size.
    const resize = new ResizeObserver(() => {
      canvas.width = element.clientWidth * devicePixelRatio;
      canvas.height = element.clientHeight * devicePixelRatio;
      draw();
    });
    resize.observe(element);

    let frame = 0;
    const scroll = () => {
      draw();
      frame = requestAnimationFrame(scroll);
    };
    const timer = still ? setInterval(draw, STILL_MS) : undefined;
    if (!still) scroll();
    return () => {
      resize.disconnect();
      clearInterval(timer);
      cancelAnimationFrame(frame);
    };
  }, [waveform, still]);

  return (
    <div ref={box} className="voice-waveform" role="img" aria-label="Microphone activity">
      <canvas aria-hidden="true" />
    </div>
  );
}
