/*
 * Holds sample texts in ten alphabets and puts them in the place of a graphic's own texts. The
 * translation reads the manifest beside the graphic's page to learn which fields are choices, then
 * replaces the other strings line by line, picking a sample by the length of what stood there. The
 * built templates must exist in dist, since the manifest is read from there.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { GraphicData } from '../../app/shared/graphicPage.ts';

/** What an alphabet puts in the place of a short label, a name, a title and a sentence. */
type Words = [label: string, name: string, title: string, sentence: string];

/** Alphabets that run, join, stack and stand differently. */
export const alphabets: Record<string, Words> = {
  Arabic: ['مباشر', 'فاطمة الزهراء بن علي', 'مديرة الميناء، طنجة', 'العبّارات الأولى تنطلق إلى الجزر البعيدة عند الظهر'],
  Hebrew: ['חדשות', 'נועה בן־דוד', 'מנהלת הנמל, חיפה', 'המעבורות הראשונות יוצאות אל האיים בצהריים'],
  Greek: ['Νέα', 'Ελένη Παπαδοπούλου', 'Λιμενάρχης Πειραιά', 'Τα πρώτα πλοία αναχωρούν για τα νησιά το μεσημέρι'],
  Cyrillic: ['Наживо', 'Олександра Шевченко', 'Капітанка порту Одеса', 'Перші пороми вирушають на острови опівдні'],
  Vietnamese: [
    'Mới',
    'Nguyễn Thị Ánh Tuyết',
    'Giám đốc cảng Hải Phòng',
    'Những chuyến phà đầu tiên rời bến vào buổi trưa',
  ],
  Thai: ['สดที่นี่', 'ศิริพร แก้วมณี', 'นายท่าเรือกรุงเทพ', 'เรือข้ามฟากเที่ยวแรกจะออกไปยังหมู่เกาะตอนเที่ยงวัน'],
  Devanagari: ['सीधा', 'अनन्या शर्मा', 'बंदरगाह प्रमुख, मुंबई', 'पहली नौकाएँ दोपहर में बाहरी द्वीपों के लिए रवाना होंगी'],
  Chinese: ['直播', '欧阳明月', '上海港务局局长', '首班渡轮将于中午十二点出发前往外岛'],
  Japanese: ['生中継', '佐藤 美咲', '横浜港 港長', '離島への最初のフェリーは正午に出航します'],
  Korean: ['생방송', '김민준', '부산항 항만장', '섬으로 가는 첫 여객선이 정오에 출발합니다'],
};

const TEMPLATES = join(import.meta.dirname, '../../dist/app/Templates');

/** A graphic's texts in another alphabet, about as long as they were; choices stay, and figures at the beginning. */
export function translate(page: string, data: GraphicData, [label, name, title, sentence]: Words): GraphicData {
  const folder = join(TEMPLATES, dirname(page));
  const manifest = readdirSync(folder).find((file) => file.endsWith('.ograf.json'))!;
  const { properties } = JSON.parse(readFileSync(join(folder, manifest), 'utf8')).schema;
  const inWords = (line: string, first: boolean) => {
    // Without two letters in a row there is nothing to translate, so figures, single letters and
    // empty parts stay.
    if (!/\p{L}{2}/u.test(line)) return line;
    // Up to 11 characters become the label, 12 to 24 the name or title, and 25 or more the
    // sentence.
    if (line.length < 12) return label;
    return line.length > 24 ? sentence : first ? name : title;
  };
  const translated = Object.entries(data).map(([field, value]) => {
    // Values that are not strings and fields with an enum pass unchanged, as another word would
    // not be one of the choices.
    if (typeof value !== 'string' || properties[field]?.enum) return [field, value];
    // In "12:30 Harbour opens" the figures "12:30 " are kept and the 13 remaining characters
    // become the title, or the name if the field is f0.
    const inAlphabet = (part: string) =>
      part.replace(/^([\d:]+ )?(.*)/, (_, figures = '', words) => figures + inWords(words, field === 'f0'));
    // Both sides of a colon and space are replaced separately, so lines and pairs keep their
    // structure.
    const lines = value.split('\n').map((line) => line.split(': ').map(inAlphabet).join(': '));
    return [field, lines.join('\n')];
  });
  return Object.fromEntries(translated);
}
