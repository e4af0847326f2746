/** One thing on a canvas, in world units. */
export interface Thing {
  id: string;
  x: number;
  y: number;
  width: number;
  height: number;
  color: string;
  /** Every fifth is a word. */
  text?: string;
}
export interface ThingFrame extends Thing {
  things: Thing[];
}

const COLORS = ['#c8412b', '#2f4fd8', '#1f7a4a', '#ffc43d', '#6b4d94'];
const FRAMES = 40;
const IN_FRAME = 50;
const LOOSE = 1000;

function thing(id: string, at: number, x: number, y: number): Thing {
  const color = COLORS[at % COLORS.length] ?? '#252525';
  return { id, x, y, width: 60, height: 28, color, ...(at % 5 === 0 && { text: `Word ${at}` }) };
}

/** The same 3,000 things for the stage and for its peer: 40 frames of 50 in rows of eight, 1,000 loose ones below. */
export function canvasThings(): { frames: ThingFrame[]; loose: Thing[] } {
  const frames = Array.from({ length: FRAMES }, (_, at): ThingFrame => {
    const [x, y] = [(at % 8) * 460, Math.floor(at / 8) * 560];
    const things = Array.from({ length: IN_FRAME }, (_thing, index) =>
      thing(`f${at}-${index}`, index, 16 + (index % 5) * 76, 16 + Math.floor(index / 5) * 48),
    );
    return { id: `f${at}`, x, y, width: 400, height: 500, color: '#ffffff', things };
  });
  const loose = Array.from({ length: LOOSE }, (_, at) =>
    thing(`l${at}`, at, (at % 48) * 76, 2900 + Math.floor(at / 48) * 48),
  );
  return { frames, loose };
}
