import { assembleDiseases } from '../assemble'
import { builtinKnowledge } from '../knowledge/knowledgeBase'
import type { Diseases } from '../types'

export const EVENTS = ['cluster_of_deaths', 'cluster_similar_symptoms', 'public_health_event_unknown']

/** The engine over a few records only, in the order of the whole list. */
export const engineOver = (...ids: string[]): Diseases =>
  assembleDiseases({
    ...builtinKnowledge,
    diseases: builtinKnowledge.diseases.filter((record) => ids.includes(record.id)),
  })
