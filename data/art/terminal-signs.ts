import sharp from 'sharp';
import { ENTRANCE_SIGN, ROOF_SIGN } from '../../app/src/airports/kaohsiung/terminals/name-signs';
import { writeStatic } from './files';

const WIDTH_PX = 1536;
const UPPER_HALL_WIDTH_M = 36;
const FONT = 'Noto Sans CJK TC, PingFang TC, Microsoft JhengHei, sans-serif';
/** Top and height of each line, as shares of the sign's height. */
const LINES = [
  { text: '高 雄 國 際 航 空 站', top: 0.04, height: 0.56 },
  { text: 'KAOHSIUNG INTERNATIONAL AIRPORT', top: 0.71, height: 0.24 },
];
const MARGIN_PX = 16;

const SIGNS = {
  'img/khh-terminal-roof-bilingual.png': ROOF_SIGN.height / (ROOF_SIGN.widthShare * UPPER_HALL_WIDTH_M),
  'img/khh-terminal-entry-hei.png': ENTRANCE_SIGN.height / ENTRANCE_SIGN.width,
};

/** The name of Kaohsiung's international terminal, white on nothing. Needs a Chinese sans-serif on the machine. */
export async function drawTerminalSigns(log: (line: string) => void): Promise<void> {
  for (const [path, proportion] of Object.entries(SIGNS)) {
    const height = Math.round(WIDTH_PX * proportion);
    const lines = await Promise.all(
      LINES.map(async (line) => ({
        input: await lettering(line.text, Math.round(line.height * height)),
        left: MARGIN_PX,
        top: Math.round(line.top * height),
      })),
    );
    const background = { r: 255, g: 255, b: 255, alpha: 0 };
    const sheet = sharp({ create: { width: WIDTH_PX, height, channels: 4, background } });
    const shape = await sharp(await sheet.composite(lines).png().toBuffer())
      .extractChannel('alpha')
      .toBuffer();
    // White also where it is transparent, or the letters would darken from afar.
    const white = sharp({ create: { width: WIDTH_PX, height, channels: 3, background: '#fff' } });
    writeStatic(path, await white.joinChannel(shape).png({ compressionLevel: 9 }).toBuffer());
  }
  log("signs: Kaohsiung's terminal name, twice");
}

/** One line, fitted to the sign's width whatever the font's own measures are. */
async function lettering(text: string, height: number): Promise<Buffer> {
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="6000" height="400">
    <text x="50" y="280" font-family="${FONT}" font-weight="700" font-size="220" fill="#fff">${text}</text></svg>`;
  const trimmed = await sharp(Buffer.from(drawing)).trim().png().toBuffer();
  return sharp(trimmed)
    .resize(WIDTH_PX - 2 * MARGIN_PX, height, { fit: 'fill' })
    .png()
    .toBuffer();
}
