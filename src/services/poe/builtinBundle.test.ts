/*
 * Checks the data built into the application against fixed totals and against itself. The first
 * test pins how many entries of each kind there are, so a lost or altered row shows up as a wrong
 * number. The second ties each entry to its region, district and code.
 */
import { describe, expect, it } from 'vitest'
import { isUsableBundle, type PoeRecord } from './bundle'
import { BUILTIN_POE_BUNDLE } from './builtinBundle'

const { poes, administrative_groups: groups } = BUILTIN_POE_BUNDLE
const count = (test: (poe: PoeRecord) => boolean) => poes.filter(test).length

describe('the built-in points of entry', () => {
  it('hold what the deployment was built for', () => {
    expect(isUsableBundle(BUILTIN_POE_BUNDLE)).toBe(true)
    expect(groups.map((group) => group.districts.length)).toEqual([6, 9, 13])
    expect(poes).toHaveLength(36)
    // Type and transport mode are tested as a pair. The three pairs add up to the whole, 29 + 4 +
    // 3 = 36, so no entry has a mismatched one.
    expect(count((poe) => poe.poe_type === 'land_border' && poe.transport_mode === 'land')).toBe(29)
    expect(count((poe) => poe.poe_type === 'airport' && poe.transport_mode === 'air')).toBe(4)
    expect(count((poe) => poe.poe_type === 'port' && poe.transport_mode === 'water')).toBe(3)
    expect(count((poe) => poe.is_major_entry)).toBe(6)
    expect(count((poe) => poe.is_major_entry && poe.poe_type === 'airport')).toBe(2)
    expect(count((poe) => poe.is_national_level && poe.poe_type === 'airport')).toBe(2)
    expect(count((poe) => poe.is_recommended_osbp && poe.poe_type === 'land_border')).toBe(1)
    expect(count((poe) => poe.border_country === null)).toBe(12)
    expect(new Set(poes.map((poe) => poe.border_country).filter(Boolean)).size).toBe(5)
  })

  it('stand in districts of their own region, under unique codes', () => {
    expect(new Set(poes.map((poe) => poe.poe_code)).size).toBe(36)
    // Entries without a district are left out of this count and of the membership test below.
    expect(new Set(poes.map((poe) => poe.district).filter(Boolean)).size).toBe(20)
    for (const poe of poes) {
      const region = groups.find((group) => group.admin_level_1 === poe.admin_level_1)
      expect(region, poe.poe_code).toBeDefined()
      if (poe.district) expect(region!.districts).toContain(poe.district)
      // The code repeats the district without spaces, in capitals and cut to eight characters:
      // "New Hill Town" would give NEWHILLT. An entry without a district has XX.
      const place = poe.district.replaceAll(' ', '').toUpperCase().slice(0, 8) || 'XX'
      expect(poe.poe_code).toMatch(new RegExp(`^QL-${place}-\\d{3}$`))
    }
  })
})
