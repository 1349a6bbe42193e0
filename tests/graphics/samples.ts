import type { GraphicData } from '../../app/shared/graphicPage.ts';

interface Sample {
  /** Page below the templates' root. */
  page: string;
  data: GraphicData;
  /** What an operator changes while the graphic is on air. */
  change: GraphicData;
  /** Far more than there is room for. */
  long: GraphicData;
}

const NAME = 'Maximiliane Wolfeschlegelsteinhausenbergerdorff-Papadimitrakopoulou y Fernández de Córdoba';
const SENTENCE =
  'The county council has decided after fourteen hours of debate that all crossings to the outer islands stay closed until the harbour wall, the ferry terminal and both of its bridges have been inspected';

export const samples: Record<string, Sample> = {
  RU3: {
    page: 'RU3/RU3.html',
    data: { f0: 'Ingrid Vasstrøm-Okafor', f1: 'Harbour master, Halvik' },
    change: { f0: 'Bo Li', f1: 'Deputy harbour master' },
    long: { f0: NAME, f1: SENTENCE },
  },
};

/** The same lower third in alphabets that run, join and stand differently. */
export const alphabets: GraphicData[] = [
  { f0: 'Олександра Шевченко', f1: 'Капітанка порту Одеса' },
  { f0: 'Ελένη Παπαδοπούλου', f1: 'Λιμενάρχης Πειραιά' },
  { f0: 'فاطمة الزهراء بن علي', f1: 'مديرة الميناء، طنجة' },
  { f0: 'נועה בן־דוד', f1: 'מנהלת הנמל, חיפה' },
  { f0: '佐藤 美咲', f1: '横浜港 港長' },
  { f0: '김민준', f1: '부산항 항만장' },
  { f0: '欧阳明月', f1: '上海港务局局长' },
  { f0: 'ศิริพร แก้วมณี', f1: 'นายท่าเรือกรุงเทพ' },
  { f0: 'अनन्या शर्मा', f1: 'बंदरगाह प्रमुख, मुंबई' },
  { f0: 'Nguyễn Thị Ánh Tuyết', f1: 'Giám đốc cảng Hải Phòng' },
];
