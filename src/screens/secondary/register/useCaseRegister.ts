import { reactive } from 'vue'
import { useDamagedRecords } from '@/frames/register/useDamagedRecords'
import { useRecordSheet } from '@/frames/register/useRecordSheet'
import { useRecordUploads } from '@/frames/register/useRecordUploads'
import { useRegister } from '@/frames/register/useRegister'
import { useScreenToast } from '@/ui/toast'
import { detailOf, loadDetail } from './caseDetail'
import { NO_FILTERS, type CaseFilters } from './caseFilters'
import { caseRegister } from './caseRegister'
import { deleteCase, uploadCase } from './caseUploads'

/** The register's list, the sheet of one case, and what the officer can do with them. */
export function useCaseRegister() {
  const filters = reactive<CaseFilters>({ ...NO_FILTERS })
  const toast = useScreenToast({ duration: 3000 })
  const sheet = useRecordSheet({ logName: '[SSR]', detailOf, load: loadDetail })
  const register = useRegister(caseRegister, { filters, sheet })
  const uploads = useRecordUploads({
    register,
    sheet,
    toast,
    send: uploadCase,
    words: {
      offline: 'Device is offline — cannot sync now.',
      done: 'Record synced.',
      summaryEnd: '.',
    },
  })
  const damaged = useDamagedRecords({
    register,
    toast,
    remove: deleteCase,
    words: {
      missing: 'Record not found in local store.',
      deleted: 'Damaged record permanently deleted.',
    },
  })
  return { register, sheet, uploads, damaged }
}
