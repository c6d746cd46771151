const rate = 11_025

/** Returns a melody as a WAV file, so that the samples need no music with rights of others. */
export function tune(notes: string, beatsPerMinute: number): Buffer {
  const beat = (60 / beatsPerMinute) * rate
  const pitches = notes.trim().split(/\s+/)
  const samples = new Float32Array(Math.ceil(beat * (pitches.length + 3)))
  for (const [index, pitch] of pitches.entries()) pluck(samples, Math.round(index * beat), frequencyOf(pitch))
  return wavFile(samples)
}

/** Returns the frequency of a note from `c4` to `b6`; 0 for a dash, which is a rest. */
function frequencyOf(pitch: string): number {
  const step = ['c', 'c#', 'd', 'd#', 'e', 'f', 'f#', 'g', 'g#', 'a', 'a#', 'b'].indexOf(pitch.slice(0, -1))
  return step < 0 ? 0 : 440 * 2 ** (Number(pitch.at(-1)) - 4 + (step - 9) / 12)
}

/** Adds the sound of a plucked string: repeated noise that gets softer. */
function pluck(samples: Float32Array, start: number, frequency: number): void {
  if (frequency === 0) return
  const length = Math.round(rate / frequency)
  const string = Float32Array.from({ length }, (_, index) => (((index * 7919) % 101) / 50 - 1) * 0.3)
  const end = Math.min(samples.length, start + rate * 2)
  for (let at = start; at < end; at += 1) {
    const offset = (at - start) % length
    const value = string[offset] ?? 0
    samples[at] = (samples[at] ?? 0) + value
    string[offset] = ((value + (string[(offset + 1) % length] ?? 0)) / 2) * 0.996
  }
}

function wavFile(samples: Float32Array): Buffer {
  const header = Buffer.alloc(44)
  header.write('RIFF', 0)
  header.writeUInt32LE(36 + samples.length, 4)
  header.write('WAVEfmt ', 8)
  header.writeUInt32LE(16, 16)
  header.writeUInt16LE(1, 20) // uncompressed
  header.writeUInt16LE(1, 22) // one channel
  header.writeUInt32LE(rate, 24)
  header.writeUInt32LE(rate, 28)
  header.writeUInt16LE(1, 32)
  header.writeUInt16LE(8, 34)
  header.write('data', 36)
  header.writeUInt32LE(samples.length, 40)
  return Buffer.concat([header, Uint8Array.from(samples, value => Math.max(0, Math.min(255, 128 + value * 127)))])
}
