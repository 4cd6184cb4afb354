import { t } from '@/i18n/displayLanguage'
import type { PoeBundle, PoeRecord } from '@/services/poe/bundle'
import { bundleCountry } from '@/services/poe/poeGeography'
import type { Fact } from '@/ui/FactList.vue'
import { countryPoes, regionOf } from './poeList'
import { poeTypeLabel, transportModeLabel } from './poeWords'

/** What the sheet of a point of entry says, section by section. */

const COUNTRY = 'Quelari'

/** Facts of which the optional ones are left out when there is nothing to say. */
const known = (facts: readonly (Fact | null)[]): Fact[] => facts.filter((fact) => fact !== null)
const name = (label: string, value: Fact['value']): Fact => ({ label: t(label), value, verbatim: true })
const optional = (label: string, value: Fact['value']): Fact | null => (value ? name(label, value) : null)

export const hierarchyFacts = (poe: PoeRecord): Fact[] =>
  known([
    name('Country', COUNTRY),
    name('Region', regionOf(poe)),
    name('District PHEOC', poe.district),
    optional('Raw', poe.district_raw === poe.district ? '' : poe.district_raw),
    name('Point of Entry', poe.poe_name),
    optional('Cluster', poe.regional_cluster_or_rpheoc),
    optional('Bordering Country', poe.border_country),
  ])

export interface Designation {
  title: string
  isGiven: boolean
  state: string
  about: string
}

export const designations = (poe: PoeRecord): Designation[] => [
  {
    title: 'Major Entry Point',
    isGiven: poe.is_major_entry,
    ...(poe.is_major_entry
      ? {
          state: 'DESIGNATED',
          about: 'Full IHR Annex 1B capacity required. Priority screening facilities.',
        }
      : { state: 'NOT DESIGNATED', about: 'Standard surveillance capacity applies.' }),
  },
  {
    title: 'OSBP Status',
    isGiven: poe.is_recommended_osbp,
    ...(poe.is_recommended_osbp
      ? {
          state: 'OPERATIONAL',
          about: 'One-Stop Border Post. Joint health processing with neighboring country.',
        }
      : { state: 'NOT OSBP', about: 'Standard single-country border processing.' }),
  },
  {
    title: 'National Level',
    isGiven: poe.is_national_level,
    ...(poe.is_national_level
      ? {
          state: 'NATIONAL PHEOC',
          about: 'Reports directly to National PHEOC. Highest alert routing.',
        }
      : { state: 'SUB-NATIONAL', about: 'Reports through Provincial PHEOC hierarchy.' }),
  },
]

export const operationFacts = (poe: PoeRecord): Fact[] => [
  {
    label: t('POE Type'),
    value: [t(poeTypeLabel(poe.poe_type)), poe.poe_type].filter(Boolean).join('\n'),
  },
  {
    label: t('Transport Mode'),
    value: `${t(transportModeLabel(poe.transport_mode))}\n${t('Primary screening mode')}`,
  },
  { label: t('Country'), value: `${COUNTRY}\n${t('Active IHR State Party')}` },
  {
    label: t('Data Origin'),
    value: `${poe.source_origin || t('Built-in reference table')}\n${t('Hardcoded — offline capable')}`,
  },
]

export const identifierFacts = (poe: PoeRecord): Fact[] =>
  known([
    name('Reference table record id', poe.id),
    optional('POE Code (DB primary)', poe.poe_code),
    optional('POE Name (DB field)', poe.poe_name),
    name('Province Code (record stamp)', poe.province),
    name('District Code (record stamp)', poe.district),
    name('Admin Level 1', poe.admin_level_1),
    name('Admin Level 1 Type', poe.admin_level_1_type),
    optional('PHEOC Cluster', poe.regional_cluster_or_rpheoc),
    optional('Source Region Group', poe.source_province_group),
    optional('Source Reference', poe.source_url),
  ])

export function provenanceFacts(bundle: PoeBundle | undefined): Fact[] {
  const about = bundle?.metadata
  const country = bundleCountry(bundle)
  return [
    name('Dataset', about?.dataset_name),
    name('Schema version', about?.schema_version),
    name('Created', about?.created_from_user_supplied_text_on),
    {
      label: `${country} ${t('POEs total')}`,
      value: about?.country_entry_counts?.[country] ?? countryPoes(bundle).length,
    },
    name('App ref version', 'rda-2026-02-01'),
  ]
}

export const ARTICLES = [
  ['Art. 23', 'Health measures on arrival and departure'],
  ['Annex 1B', 'Core capacity requirements for designated POEs'],
  ['Art. 44', 'Collaborate in detection and response to PHEIC'],
] as const
