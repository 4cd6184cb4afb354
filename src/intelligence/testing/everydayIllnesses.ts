import { SYMPTOM_CODES } from '@/records/symptomGroups'
import { analyseTraveller } from '../analyseTraveller'
import type { Diseases } from '../types'

/** What ails travellers on most days: signs that the case form asks for, and the temperature. */
const ILLNESSES: [name: string, signs: string, celsius: number][] = [
  ['a cold', 'coryza sore_throat', 36.8],
  ['a feverish cold', 'coryza sore_throat cough', 38.1],
  ['influenza', 'cough muscle_pain headache chills', 39.3],
  ['tonsillitis', 'sore_throat swollen_lymph_nodes headache', 38.7],
  ['bronchitis', 'cough fatigue', 38],
  ['an ear infection', 'coryza', 38.6],
  ['gastroenteritis', 'diarrhea vomiting abdominal_pain', 38.3],
  ['food poisoning', 'vomiting nausea abdominal_pain', 36.9],
  ['a urinary infection', 'abdominal_pain chills', 38.4],
  ['fever without a sign', '', 38.3],
  ['measles', 'rash_maculopapular cough coryza conjunctivitis', 39.1],
  ['mild measles', 'rash_maculopapular coryza conjunctivitis', 38.5],
  ['rubella', 'rash_maculopapular retroauricular_lymph_nodes', 37.9],
  ['rubella with red eyes', 'rash_maculopapular retroauricular_lymph_nodes conjunctivitis', 37.8],
  ['scarlet fever', 'rash_maculopapular sore_throat', 38.9],
  ['scarlet fever with vomiting', 'rash_maculopapular sore_throat vomiting', 38.6],
  ['chickenpox', 'rash_maculopapular fatigue', 38.2],
  ['an allergy', 'rash_maculopapular conjunctivitis coryza', 36.7],
  ['a heat rash', 'rash_maculopapular', 36.9],
  ['glandular fever', 'sore_throat swollen_lymph_nodes rash_maculopapular fatigue', 38.3],
  ['inflamed eyes', 'conjunctivitis', 36.8],
  ['migraine', 'headache nausea photophobia', 36.7],
  ['arthritis', 'joint_pain', 36.7],
  ['malaria', 'chills headache vomiting', 39.4],
]

const CIRCUMSTANCES: [name: string, question: string, country: string][] = [
  ['', '', ''],
  [', family ill', 'CONTACT_PERSON_INFECTIOUS', ''],
  [', friend with a rash', 'CONTACT_RASH_CASE', ''],
  [', mosquito bites in Brazil', 'VECTOR_MOSQUITO', 'BR'],
]

const OFTEN_DENIED = ['cough', 'coryza', 'sore_throat', 'vomiting', 'diarrhea', 'bleeding', 'stiff_neck']

/** Everyday illnesses that would wake the capital: each traveller is asked once in short, once with every "no" noted. */
export function everydayNationalAlarms(diseases: Diseases): { travellers: number; alarms: string[] } {
  const travellers = [[], OFTEN_DENIED].flatMap((denied) =>
    CIRCUMSTANCES.flatMap(([circumstance, question, country]) =>
      ILLNESSES.map(([illness, signs, celsius]) => {
        const present = signs.split(' ')
        const { ihr_risk } = analyseTraveller(
          {
            symptoms: SYMPTOM_CODES.filter((code) => code !== 'fever').map((code) => ({
              symptom_code: code,
              is_present: present.includes(code) ? 1 : denied.includes(code) ? 0 : null,
            })),
            exposures: question ? [{ exposure_code: question, response: 'YES' }] : [],
            countries: country ? [{ country_code: country }] : [],
            vitals: { temperature_value: celsius, temperature_unit: 'C' },
          },
          undefined,
          diseases,
        )
        return { name: illness + circumstance, isNational: ihr_risk.routing_level === 'NATIONAL' }
      }),
    ),
  )
  return {
    travellers: travellers.length,
    alarms: travellers.filter(({ isNational }) => isNational).map(({ name }) => name),
  }
}
