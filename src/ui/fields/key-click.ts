/**
 * Synthesizes a short falling click for a passcode key. The first click creates the audio context,
 * which later ones share, while each click builds its own oscillator, filter and gain.
 */
const CLICKS = {
  digit: { hertz: 1680, seconds: 0.03, peak: 0.038 },
  delete: { hertz: 920, seconds: 0.038, peak: 0.032 },
};
/**
 * An exponential ramp cannot start from or reach zero, so the volume uses this instead.
 */
const SILENT = 0.0001;

let audio: AudioContext | undefined;

async function play({ hertz, seconds, peak }: typeof CLICKS.digit): Promise<void> {
  audio ??= new AudioContext();
  if (audio.state !== 'running') await audio.resume();
  const start = audio.currentTime;
  const end = start + seconds;
  const tone = new OscillatorNode(audio, { type: 'triangle' });
  const volume = new GainNode(audio);
  tone.frequency.setValueAtTime(hertz, start).exponentialRampToValueAtTime(hertz * 0.62, end);
  volume.gain
    .setValueAtTime(SILENT, start)
    .exponentialRampToValueAtTime(peak, start + 0.003)
    .exponentialRampToValueAtTime(SILENT, end);
  tone
    .connect(new BiquadFilterNode(audio, { type: 'lowpass', frequency: 2600, Q: 0.7 }))
    .connect(volume)
    .connect(audio.destination);
  tone.start(start);
  // The tone outlasts the fade by 12 ms, so it ends while already inaudible.
  tone.stop(end + 0.012);
}

export function playPasscodeKeyClick(kind: keyof typeof CLICKS = 'digit'): void {
  play(CLICKS[kind]).catch(() => {
    // A device without sound types in silence.
  });
}
