import type { OpenRundown } from '../../../shared/rundown.ts';
import type { Connection } from '../../database/connection.ts';
import { isRecord, limited, recordFromJson, recordOf } from '../../utils/looseValues.ts';
import { SettingsRepository } from '../settings/SettingsRepository.ts';

const SETTING = 'open_rundown';

/** What stands on an account's desk, as it is stored among the account's settings. */
export class OpenRundownRepository {
  private readonly settings: SettingsRepository;

  constructor(db: Connection) {
    this.settings = new SettingsRepository(db);
  }

  /** Pages may write any setting: what makes no sense is left out. */
  read(userId: number): OpenRundown {
    const { file, titles, turn, earlier, by } = recordFromJson(this.settings.get('user', userId, SETTING));
    return {
      file: typeof file === 'string' && file ? file : null,
      titles: textsOf(titles),
      turn: limited(turn, 0, Number.MAX_SAFE_INTEGER, 0),
      earlier: isRecord(earlier) ? (earlier as OpenRundown['earlier']) : {},
      by: typeof by === 'string' ? by : '',
    };
  }

  write(userId: number, desk: OpenRundown): void {
    this.settings.set('user', userId, SETTING, JSON.stringify(desk));
  }
}

function textsOf(value: unknown): Record<string, string> {
  const texts = Object.entries(recordOf(value)).filter(([, text]) => typeof text === 'string');
  return Object.fromEntries(texts) as Record<string, string>;
}
