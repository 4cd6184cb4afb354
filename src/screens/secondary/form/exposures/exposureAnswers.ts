import { newUuid } from '@/core/ids'
import type { CaseExposure } from '@/db/recordTypes'
import { EXPOSURES } from '@/intelligence/exposures/exposureCatalogue'
import type { CaseFormState } from '../caseFormState'

type Answers = Pick<CaseFormState, 'exposures'>

/** The answers as rows of the case. A question without one has no row. */
export const exposureRows = ({ exposures, caseUuid }: Answers & Pick<CaseFormState, 'caseUuid'>) =>
  Object.values(exposures)
    .filter(({ exposure_code, response }) => exposure_code && response)
    .map(({ exposure_code, response, details }): CaseExposure => ({
      client_uuid: newUuid(),
      secondary_screening_id: caseUuid ?? '',
      exposure_code,
      response,
      details: details || null,
      sync_status: 'UNSYNCED',
    }))

/** What was answered with yes and is a danger by itself, the gravest first. */
export const highRiskExposures = ({ exposures }: Answers) =>
  EXPOSURES.getHighRiskSignals(Object.values(exposures))
