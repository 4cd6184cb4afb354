import type { Page } from '@playwright/test'

/** What a busy post's phone holds after a year. */
export const YEAR = { screenings: 50_000, cases: 10_000, alerts: 3000 } as const

/** Fills the device's own database with a year that the server has already, spread evenly over its days. */
export const storeYear = (
  page: Page,
  { screenings, cases, alerts }: Record<keyof typeof YEAR, number> = YEAR,
): Promise<void> =>
  page.evaluate(
    async (counts) => {
      const done = (target: IDBRequest | IDBTransaction, event: string) =>
        new Promise<void>((resolve, reject) => {
          target.addEventListener(event, () => resolve())
          target.addEventListener('error', () => reject(target.error))
        })
      const opening = indexedDB.open('poe_offline_db')
      await done(opening, 'success')
      const db = opening.result
      const user = JSON.parse(sessionStorage.getItem('AUTH_DATA') ?? '{}')
      const ids = (count: number) => Array.from({ length: count }, () => crypto.randomUUID())

      async function fill(store: string, keys: string[], fieldsOf: (at: number) => object): Promise<void> {
        for (let from = 0; from < keys.length; from += 2500) {
          const transaction = db.transaction(store, 'readwrite')
          keys.slice(from, from + 2500).forEach((client_uuid, added) => {
            const at = from + added
            const time = new Date(Date.now() - ((at + 0.5) / keys.length) * 365 * 86_400_000)
              .toISOString()
              .slice(0, 19)
              .replace('T', ' ')
            transaction.objectStore(store).put({
              client_uuid,
              id: at + 1,
              server_id: at + 1,
              server_received_at: time,
              idempotency_key: null,
              reference_data_version: 'bench',
              country_code: user.country_code,
              province_code: user.province_code,
              pheoc_code: user.pheoc_code,
              district_code: user.district_code,
              poe_code: user.poe_code,
              created_by_user_id: user.id,
              created_by_role: user.role_key,
              device_id: 'Halvren-BENCH',
              app_version: '0.0.1',
              platform: 'WEB',
              sync_status: 'SYNCED',
              synced_at: time,
              sync_attempt_count: 1,
              last_sync_error: null,
              sync_note: null,
              record_version: 2,
              last_synced_record_version: 2,
              created_at: time,
              updated_at: time,
              captured_at: time,
              opened_at: time,
              ...fieldsOf(at),
            })
          })
          await done(transaction, 'complete')
        }
      }

      const traveller = (at: number) => ({
        traveler_full_name: `Traveller ${at}`,
        traveler_gender: at % 2 ? 'FEMALE' : 'MALE',
        traveler_nationality_country_code: 'KE',
        temperature_value: 36 + (at % 31) / 10,
        temperature_unit: 'C',
      })
      const risk = (at: number) => ['LOW', 'MEDIUM', 'LOW', 'HIGH', 'LOW', 'CRITICAL', 'MEDIUM'][at % 7]
      const screenings = ids(counts.screenings)
      const referrals = ids(counts.cases)
      const cases = ids(counts.cases)
      const each = Math.floor(screenings.length / cases.length)

      await fill('primary_screenings', screenings, (at) => ({
        ...traveller(at),
        captured_timezone: 'UTC',
        traveler_direction: ['ENTRY', 'EXIT', 'TRANSIT'][at % 3],
        gender: at % 2 ? 'FEMALE' : 'MALE',
        symptoms_present: at % each ? 0 : 1,
        quick_symptoms_json: at % each ? null : '["cardinal:cough","cardinal:temperature"]',
        referral_created: at % each ? 0 : 1,
        record_status: 'COMPLETED',
      }))
      await fill('notifications', referrals, (at) => ({
        ...traveller(at),
        notification_type: 'SECONDARY_REFERRAL',
        primary_screening_id: screenings[at * each],
        status: 'CLOSED',
        priority: 'NORMAL',
        reason_code: 'PRIMARY_SYMPTOMS_DETECTED',
      }))
      await fill('secondary_screenings', cases, (at) => ({
        ...traveller(at),
        notification_id: referrals[at],
        primary_screening_id: screenings[at * each],
        opened_by_user_id: user.id,
        dispositioned_at: new Date(Date.now() - ((at + 0.4) / counts.cases) * 365 * 86_400_000)
          .toISOString()
          .slice(0, 19)
          .replace('T', ' '),
        case_status: 'DISPOSITIONED',
        traveler_age_years: at % 90,
        journey_start_country_code: ['KE', 'IN', 'BR', 'CN'][at % 4],
        triage_category: 'NON_URGENT',
        risk_level: risk(at),
        syndrome_classification: ['SARI', 'ILI', 'AWD', 'RASH_FEVER'][at % 4],
        final_disposition: 'RELEASED_UNDER_FOLLOWUP',
        officer_notes: 'Rested for an hour, then went on by bus.',
      }))
      await fill('secondary_suspected_diseases', ids(counts.cases * 2), (at) => ({
        secondary_screening_id: cases[at >> 1],
        disease_code: ['influenza', 'cholera', 'measles', 'covid_19'][(at >> 1) % 4],
        rank_order: 1 + (at % 2),
        confidence: 60,
        reasoning: null,
      }))
      await fill('alerts', ids(counts.alerts), (at) => ({
        secondary_screening_id: cases[at * Math.floor(cases.length / counts.alerts)],
        generated_from: 'RULE_BASED',
        risk_level: 'HIGH',
        alert_code: 'HIGH_RISK_CASE',
        alert_title: 'Suspected measles',
        alert_details: 'Fever and rash on arrival.',
        routed_to_level: 'DISTRICT',
        ihr_tier: null,
        status: at < 5 ? 'OPEN' : 'CLOSED',
      }))
      db.close()
    },
    { screenings, cases, alerts },
  )
